import { type EnvValues, editedEnvText, parseEnv } from '../../engine-files/index.ts';
import { EngineFileError, inYamlFile, openYaml, type YamlSession } from '../../shared-files/index.ts';
import { RemoteError } from '../failure.ts';
import type { SshLine } from './line/line.ts';

const ATTEMPTS = 5;

const WITH_FILE = `
import json, os, sys
asked = json.load(sys.stdin.buffer)
path = os.path.realpath(os.path.expanduser(asked["path"]))
def read():
    try:
        with open(path, "rb") as file:
            return file.read().decode("utf-8")
    except FileNotFoundError:
        return None
`;

const READ = `${WITH_FILE}
print(json.dumps(read()))
`;

/** The lock on the folder keeps our own writers apart; against others the file is compared at the last moment. */
const REPLACE = `${WITH_FILE}
import fcntl, shutil, stat, tempfile
def is_read_only():
    """A rename asks only the folder for leave, and in a secret manager's pipe's place would leave all its secrets."""
    mode = os.stat(path).st_mode if os.path.exists(path) else 0o600
    return not mode & 0o200 or stat.S_ISFIFO(mode)

def own_like(made, like):
    try:
        os.chown(made, like.st_uid if os.geteuid() == 0 else -1, like.st_gid)
    except OSError:
        pass  # This login is not in that group, or the file system knows no owners.

folder = os.path.dirname(path)
if asked["makeFolder"] and not os.path.isdir(folder):
    os.mkdir(folder, 0o700)
    own_like(folder, os.stat(os.path.dirname(folder)))
fcntl.flock(os.open(folder, os.O_RDONLY), fcntl.LOCK_EX)
if is_read_only():
    sys.exit(print('"read-only"'))
handle, staged = tempfile.mkstemp(dir=folder, prefix=".quorvel-")
try:
    with os.fdopen(handle, "wb") as file:
        file.write(asked["text"].encode("utf-8"))
        file.flush()
        os.fsync(handle)
    # The engine may run as another user, who owns the files or reads them through their group.
    like = os.stat(path if os.path.exists(path) else folder)
    own_like(staged, like)
    if os.path.exists(path):
        shutil.copymode(path, staged)
    unchanged = read() == asked["read"]
    if unchanged:
        os.replace(staged, path)
finally:
    if os.path.exists(staged):
        os.unlink(staged)
print(json.dumps("written" if unchanged else "changed"))
`;

type Outcome = 'written' | 'changed' | 'read-only';

/** Nothing when there is no such file. The path is absolute or begins with "~/". */
export const sshReadFile = async (line: SshLine, path: string): Promise<string | undefined> =>
  (await line.python<string | null>(READ, { path })) ?? undefined;

/**
 * Writes by rename, keeps mode and owner (a new file is private), and only if the file is still what was read; else `edit`
 * is asked again, so it must be free of effects. True when it wrote. `makeFolder` makes the file's own folder
 * and none above it, which could be a deleted profile's.
 */
export async function sshChangeFile(
  line: SshLine,
  path: string,
  edit: (text: string | undefined) => string | undefined,
  { makeFolder = false } = {},
): Promise<boolean> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const read = await sshReadFile(line, path);
    const text = edit(read);
    if (text === undefined || text === read) return false;
    const outcome = await line.python<Outcome>(REPLACE, { path, text, read: read ?? null, makeFolder });
    if (outcome === 'written') return true;
    if (outcome === 'read-only') throw new EngineFileError('file-read-only', { file: path });
  }
  throw new RemoteError('ssh-file-busy', { path });
}

export const sshReadEnv = async (line: SshLine, home: string): Promise<EnvValues> =>
  parseEnv((await sshReadFile(line, `${home}/.env`)) ?? '');

export const sshSetEnvValues = (line: SshLine, home: string, changes: Parameters<typeof editedEnvText>[1]) =>
  sshChangeFile(line, `${home}/.env`, (text = '') => editedEnvText(text, changes, `${home}/.env`));

export async function sshReadConfig(line: SshLine, home: string): Promise<Pick<YamlSession, 'get' | 'getText'>> {
  const file = `${home}/config.yaml`;
  const text = await sshReadFile(line, file);
  return inYamlFile(file, () => openYaml(text ?? ''));
}

export function sshEditConfig(line: SshLine, home: string, edit: (config: YamlSession) => void): Promise<boolean> {
  const file = `${home}/config.yaml`;
  return sshChangeFile(line, file, (text = '') =>
    inYamlFile(file, () => {
      const config = openYaml(text);
      edit(config);
      return config.text() === text ? undefined : config.text();
    }),
  );
}
