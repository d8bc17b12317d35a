import type { SshSettings } from '../../../../shared/engine/connection.ts';
import { parseJson } from '../../../shared-files/index.ts';
import { RemoteError } from '../../failure.ts';

export type SshLogin = Pick<SshSettings, 'host' | 'port' | 'username' | 'keyPath'>;

/** How a program on the host has ended. */
export interface SshOutcome {
  code: number;
  stdout: string;
  stderr: string;
}

const OPTIONS = [
  'BatchMode=yes',
  'StrictHostKeyChecking=accept-new',
  'ConnectTimeout=10',
  'ServerAliveInterval=5',
  // Without it, a foreign program that holds the local port would be given the key.
  'ExitOnForwardFailure=yes',
  'ControlPersist=no',
  // One that the user's configuration names for their own logins would have every command refused.
  'RemoteCommand=none',
  // The line stays open all day, and whoever rules the host could use the user's keys and screen as long.
  'ForwardAgent=no',
  'ForwardX11=no',
];

/** A name that `ssh`, or a ProxyCommand of the user's, can't take for an option or a command. */
const isPlainName = (name: string): boolean => /^(?!-)[^\s\p{Cc}'"`$;&|<>(){}]+$/u.test(name);

/** The arguments of `ssh` up to and with the host. */
export function sshArguments({ host, port, username, keyPath }: SshLogin, more: string[]): string[] {
  const [name, user, key] = [host.trim(), username.trim(), keyPath.trim()];
  const isPort = Number.isInteger(port) && port > 0 && port < 65536;
  if (!isPlainName(name) || !isPlainName(user) || !isPort) throw new RemoteError('ssh-bad-login');
  const options = OPTIONS.flatMap((option) => ['-o', option]);
  return ['-T', ...options, ...more, '-p', String(port), '-l', user, ...(key ? ['-i', key] : []), '--', name];
}

/** Python would look for its modules in the user's home first, where a `random.py` may be anything. */
const WITHOUT_HOME = 'import sys;sys.path=list(filter(None,sys.path))';

/** One line that runs a program. Plain ASCII, since the host may know no other letters. */
export const pythonLine = (program: string): string =>
  `${WITHOUT_HOME};import base64;exec(base64.b64decode('${Buffer.from(program).toString('base64')}'))`;

/** Reads the same in sh, fish and tcsh. The mark is printed as it starts. */
export const pythonCommand = (program: string, mark: string): string =>
  `python3 -c "${pythonLine(`print(${JSON.stringify(mark)}, end="", flush=True)\n${program}`)}"`;

export const lastLine = (text: string): string => text.trim().split('\n').at(-1)?.trim() ?? '';

/** The JSON document that a program printed. */
export function answerOf({ code, stdout, stderr }: SshOutcome): unknown {
  const answer = code === 0 ? parseJson(stdout) : undefined;
  if (answer === undefined) throw new RemoteError('ssh-failed', { reason: lastLine(stderr) || code });
  return answer;
}

/** Why no program runs there. */
export function startFailure(login: SshLogin, code: number | null, stderr: string): RemoteError {
  if (code === 255 || code === null) return lineFailure(login, stderr);
  // The status of most shells; the C shell has only its words.
  const lacksPython = code === 127 || stderr.includes('python3: Command not found');
  if (lacksPython) return new RemoteError('ssh-no-python', { host: login.host });
  return new RemoteError('ssh-failed', { reason: lastLine(stderr) || code });
}

/** Why `ssh` itself gave up, from what it wrote. */
export function lineFailure({ host }: SshLogin, stderr: string): RemoteError {
  if (/HOST IDENTIFICATION HAS CHANGED|Host key verification failed/.test(stderr)) {
    return new RemoteError('ssh-host-key-changed', { host });
  }
  if (/Permission denied \(|Too many authentication failures/.test(stderr)) {
    return new RemoteError('ssh-login-refused', { host });
  }
  return new RemoteError('unreachable', { host, reason: lastLine(stderr) || 'ECONNRESET' });
}
