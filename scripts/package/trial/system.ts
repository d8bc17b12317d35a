/**
 * A clean Debian in a folder, with one ordinary user. Its mounts and processes are in namespaces of their own: this
 * machine never sees the mounts, and all ends with the trial, also with one that is killed.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';

/** No machine of this kind can hold the trial. One that was merely slow has tried nothing, so that is a failure. */
export class NoTrial extends Error {}

const ENVIRONMENT = ['PATH=/usr/sbin:/usr/bin:/sbin:/bin', 'LANG=C.UTF-8', 'DEBIAN_FRONTEND=noninteractive'];
const APART = ['--mount', '--propagation=private', '--pid', '--kill-child'];
/** The first process: a shell, which collects orphans. When its input ends, the kernel ends all the others. */
const BOOT = 'mount -t proc proc "$0/proc" && mount --rbind /dev "$0/dev" && echo up && cat; exit';
const FETCH_LIMIT_MS = 180_000;

export function checkMachine(): void {
  if (process.getuid?.() !== 0) throw new NoTrial('it takes root');
  if (spawnSync('debootstrap', ['--version']).status !== 0) throw new NoTrial('debootstrap is not installed');
  if (spawnSync('unshare', [...APART, '--mount-proc', 'true']).status !== 0)
    throw new NoTrial('this machine gives no mount and process namespaces');
}

/** The time limit, or whoever ends the trial. CI says how many seconds it has left. */
export function interruption(minutes: number): Promise<never> {
  const seconds = Math.max(1, Math.min(minutes * 60, Number(process.env.TRIAL_SECONDS || Infinity)));
  return new Promise((_, reject) => {
    const late = new Error(`The trial had ${seconds} seconds, too few for all of it.`);
    setTimeout(reject, seconds * 1000, late);
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => reject(new Error(signal)));
  });
}

/** What it wrote; a failure carries the end of that. */
export async function outputOf(run: ChildProcess, what: string): Promise<string> {
  let output = '';
  for (const stream of [run.stdout, run.stderr]) stream?.setEncoding('utf8').on('data', (text) => (output += text));
  const [code, signal] = await once(run, 'close');
  if (code !== 0) throw new Error(`${what} ended with ${code ?? signal}:\n${output.slice(-3000)}`);
  return output.trim();
}

/** `release` is a code name; else it is this machine's own. */
export async function makeCleanDebian(folder: string, release = ''): Promise<void> {
  const words = [...APART, '--mount-proc', 'sh', join(import.meta.dirname, 'clean-debian.sh'), folder, release];
  const run = spawn('unshare', words, { timeout: FETCH_LIMIT_MS, killSignal: 'SIGKILL' });
  process.once('exit', () => run.kill('SIGKILL'));
  await outputOf(run, 'debootstrap');
}

export type System = Awaited<ReturnType<typeof bootSystem>>;

export async function bootSystem(folder: string) {
  const first = spawn('unshare', [...APART, 'sh', '-c', BOOT, folder], { stdio: ['pipe', 'pipe', 'inherit'] });
  const ended = once(first, 'exit');
  const isUp = await Promise.race([once(first.stdout, 'data').then(() => true), ended.then(() => false)]);
  if (!isUp) throw new NoTrial('this machine allows no mounts');
  const namespaces = [`--mount=/proc/${first.pid}/ns/mnt`, `--pid=/proc/${first.pid}/ns/pid_for_children`];

  const start = (...words: string[]) =>
    spawn('nsenter', [...namespaces, 'chroot', folder, 'env', '-i', ...ENVIRONMENT, ...words]);
  const asRoot = (script: string) => outputOf(start('sh', '-ec', script), script);

  return {
    /** Where this machine finds a file of the system. */
    path: (inside: string) => join(folder, inside),
    start,
    asRoot,
    /** The program and words that run a command there in the caller's own environment. */
    enter: (...words: string[]): [string, ...string[]] => ['nsenter', ...namespaces, 'chroot', folder, ...words],
    /** Shows a folder of this machine there too, under the same path. */
    async share(path: string): Promise<void> {
      mkdirSync(join(folder, path), { recursive: true });
      const [mounts = ''] = namespaces;
      await outputOf(spawn('nsenter', [mounts, 'mount', '--bind', path, join(folder, path)]), `mount ${path}`);
    },
    /** Names, or paths inside the system. */
    async install(...packages: string[]): Promise<void> {
      const install = `apt-get install -y -q --no-install-recommends ${packages.join(' ')}`;
      await asRoot(`timeout ${FETCH_LIMIT_MS / 1000} ${install} --download-only`);
      await asRoot(install);
    },
    /** Answers the name of a screen that nobody sees. Takes `xvfb`. */
    async startScreen(): Promise<string> {
      const screen = start('Xvfb', '-displayfd', '1', '-screen', '0', '1280x900x24');
      screen.stderr.resume();
      const [display] = await once(screen.stdout, 'data');
      return `:${Number(display)}`;
    },
    async shutDown(): Promise<void> {
      first.stdin.end();
      await ended;
    },
  };
}
