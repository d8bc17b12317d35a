import { spawn } from 'node:child_process';

const LIMIT_MS = 15_000;

/**
 * Whether sudo lets this user act as administrator: with the password, or without any when none is given. `afresh`
 * leaves out what sudo remembers of an earlier password, which holds only in this process's session.
 */
export function sudoAccepts(password?: string, { afresh = false } = {}): Promise<'accepted' | 'refused' | 'no-sudo'> {
  if (process.getuid?.() === 0) return Promise.resolve('accepted');
  const words = password === undefined ? ['-n', 'true'] : ['-S', '-p', '', '-v'];
  return new Promise((resolve) => {
    const sudo = spawn('sudo', afresh ? ['-k', ...words] : words, {
      stdio: ['pipe', 'ignore', 'ignore'],
      timeout: LIMIT_MS,
    });
    sudo.on('error', () => resolve('no-sudo'));
    sudo.on('close', (code) => resolve(code === 0 ? 'accepted' : 'refused'));
    sudo.stdin.on('error', () => {}); // it may answer without reading
    sudo.stdin.end(password === undefined ? '' : `${password}\n`);
  });
}
