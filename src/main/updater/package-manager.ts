import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { open, readFile, stat } from 'node:fs/promises';

const FRONTEND_LOCK = '/var/lib/dpkg/lock-frontend';
const WRITE_LOCK = /^\d+:\s+(?:POSIX|OFDLCK)\s+ADVISORY\s+WRITE\s+-?\d+\s+([\da-f]+):([\da-f]+):(\d+)\s/gim;

/** Whether the kernel's table of locks has a write lock on that file. */
export function holdsWriteLock(locks: string, { dev, ino }: { dev: bigint; ino: bigint }): boolean {
  const major = ((dev >> 8n) & 0xfffn) | ((dev >> 32n) & ~0xfffn);
  const minor = (dev & 0xffn) | ((dev >> 12n) & ~0xffn);
  return [...locks.matchAll(WRITE_LOCK)].some(
    ([, high, low, inode = '']) =>
      BigInt(`0x${high}`) === major && BigInt(`0x${low}`) === minor && BigInt(inode) === ino,
  );
}

/** Whether another installation is at work. Needs no administrator. */
export async function dpkgFrontendBusy(): Promise<boolean> {
  try {
    return holdsWriteLock(await readFile('/proc/locks', 'utf8'), await stat(FRONTEND_LOCK, { bigint: true }));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') console.warn('[updater] Could not read dpkg lock status');
    return false;
  }
}

export const commandForAdministrator = (file: string) => `sudo apt-get install '${file.replaceAll("'", "'\\''")}'`;

/** The line of apt's output that says why it failed: dpkg's own, where there is one, else the last error. */
export function complaintIn(output: string): string | undefined {
  return (/^dpkg: error.*:\r?\n (.+)/m.exec(output) ??
    [...output.matchAll(/^(?:E|sudo|mktemp|head): (.+)/gm)].at(-1))?.[1];
}

export interface ProvedPackage {
  file: string;
  version: string;
  size: number;
  sha256: string;
}

const EXCHANGED = 65;

/**
 * What the administrator runs, with file, size and digest. Any of the user's programs could exchange the download
 * while sudo and apt start, so apt gets a copy that is proved where only root can write. Nobody else may read the
 * copy before that: the download may have become a link to a secret.
 */
const INSTALL_PROVED_COPY = `set -e
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
head -c "$2" -- "$1" >"$folder/quorvel.deb"
[ "$(sha256sum <"$folder/quorvel.deb")" = "$3  -" ] || exit ${EXCHANGED}
chmod -R go+rX "$folder"
DEBIAN_FRONTEND=noninteractive apt-get install -y --no-remove "$folder/quorvel.deb"`;

export interface Installed {
  ok: boolean;
  /** The file was no longer the proved one. */
  exchanged?: boolean;
  /** In the package manager's words. */
  reason?: string;
}

/** Has apt install it. It has its own group and writes to `log`, so that our end never leaves it half done. */
export async function installPackage(
  { file, size, sha256 }: ProvedPackage,
  password: string | undefined,
  log: string,
): Promise<Installed> {
  const sudo = password === undefined ? ['sudo', '-n'] : ['sudo', '-S', '-k', '-p', ''];
  const install = ['sh', '-c', INSTALL_PROVED_COPY, 'quorvel-update', file, String(size), sha256];
  const [command = '', ...words] = [...(process.getuid?.() === 0 ? [] : sudo), ...install];
  const output = await open(log, 'w');
  try {
    const run = spawn(command, words, { detached: true, stdio: ['pipe', output.fd, output.fd] });
    run.stdin?.on('error', () => {}); // it may end without reading
    run.stdin?.end(password === undefined ? '' : `${password}\n`);
    const [code] = await once(run, 'exit');
    if (code === EXCHANGED) return { ok: false, exchanged: true };
    return code === 0 ? { ok: true } : { ok: false, reason: complaintIn(await readFile(log, 'utf8')) };
  } finally {
    await output.close();
  }
}
