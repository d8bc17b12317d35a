import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { RemoteError } from '../../failure.ts';
import { lineFailure, type SshLogin, sshArguments } from './words.ts';

/** Each of its dozen journeys may take seconds. */
const LOGIN_MS = 60_000;
const CONTROL_MS = 30_000;
const KEPT_ERRORS = 16 << 10;

export function startSsh(words: string[]) {
  const child = spawn('ssh', words, { windowsHide: true });
  const said = { stderr: '' };
  child.stderr.setEncoding('utf8').on('data', (text) => {
    said.stderr = (said.stderr + text).slice(-KEPT_ERRORS);
  });
  child.stdin.on('error', () => {}); // It has ended, and its exit code tells why.
  return { child, said };
}

/** Asks something of the connection that is already open. */
export function controlSsh(login: SshLogin, words: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const { child, said } = startSsh(sshArguments(login, words));
    const timer = setTimeout(() => child.kill(), CONTROL_MS);
    child.on('error', () => reject(new RemoteError('ssh-missing')));
    child.on('close', (code) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else reject(lineFailure(login, said.stderr));
    });
    child.stdout.resume();
    child.stdin.end();
  });
}

/** A login that lasts. It runs `cat` on our pipe, so it ends with this process, however that ends. */
export function holdSsh(login: SshLogin, options: string[], onEnd: () => void) {
  const { child, said } = startSsh([...sshArguments(login, options), 'cat']);
  const mark = randomUUID();
  const timer = setTimeout(() => child.kill(), LOGIN_MS);
  const ready = new Promise<void>((resolve, reject) => {
    let tail = '';
    child.stdout.setEncoding('utf8').on('data', (text) => {
      tail = tail.slice(-mark.length) + text;
      if (tail.includes(mark)) resolve();
    });
    child.on('error', () => reject(new RemoteError('ssh-missing')));
    child.on('close', () => reject(lineFailure(login, said.stderr)));
  }).finally(() => clearTimeout(timer));
  child.on('close', onEnd);
  child.stdin.write(`${mark}\n`);
  return { ready, end: () => void child.kill() };
}
