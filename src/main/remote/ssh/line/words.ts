import type { SshSettings } from '../../../../shared/engine/connection.ts';
import { RemoteError } from '../../failure.ts';

export type SshLogin = Pick<SshSettings, 'host' | 'port' | 'username' | 'keyPath'>;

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

/** Reads the same in sh, fish and tcsh. What the login shell prints by itself stands before the mark. */
export function pythonCommand(program: string, mark: string): string {
  const text = Buffer.from(`print("${mark}", flush=True)\n${program}`).toString('base64');
  return `python3 -c "import base64;exec(base64.b64decode('${text}'))"`;
}

export const lastLine = (text: string): string => text.trim().split('\n').at(-1)?.trim() ?? '';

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
