import { spawn } from 'node:child_process';

type Answer = 'accepted' | 'refused' | 'no-sudo';

const LIMIT_MS = 15_000;
/** Where root has a password of its own, the first user is often no administrator, and no password helps. */
const NO_ADMINISTRATOR = /may not run sudo|not in the sudoers file/;

/**
 * Whether sudo lets this user act as administrator: with the password, or without any when none is given. `afresh`
 * leaves out what sudo remembers of an earlier password, which holds only in this process's session.
 */
export async function sudoAccepts(password?: string, { afresh = false } = {}): Promise<Answer> {
  if (process.getuid?.() === 0) return 'accepted';
  const ask = (...words: string[]) => answerTo(afresh ? ['-k', ...words] : words, password);
  if (password !== undefined) return ask('-S', '-p', '', '-v');
  const answer = await ask('-n', 'true');
  // A command is refused in the same words for want of a password and of the right.
  return answer === 'refused' && (await ask('-n', '-v')) === 'no-sudo' ? 'no-sudo' : answer;
}

function answerTo(words: string[], password?: string): Promise<Answer> {
  return new Promise((resolve) => {
    const sudo = spawn('sudo', words, {
      env: { ...process.env, LC_ALL: 'C' },
      stdio: ['pipe', 'ignore', 'pipe'],
      timeout: LIMIT_MS,
    });
    let reason = '';
    sudo.stderr.on('data', (text) => (reason += text));
    sudo.on('error', () => resolve('no-sudo'));
    sudo.on('close', (code) =>
      resolve(code === 0 ? 'accepted' : NO_ADMINISTRATOR.test(reason) ? 'no-sudo' : 'refused'),
    );
    sudo.stdin.on('error', () => {}); // it may answer without reading
    sudo.stdin.end(password === undefined ? '' : `${password}\n`);
  });
}
