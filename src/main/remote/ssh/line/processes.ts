import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { RemoteError } from '../../failure.ts';
import { lineFailure, type SshLogin, type SshOutcome, sshArguments } from './words.ts';

const LOGIN_MS = 30_000;
/** A long conversation with its pictures fits; a host that never stops talking doesn't. */
const MOST_OUTPUT = 128 << 20;
const KEPT_ERRORS = 16 << 10;

function startSsh(words: string[]) {
  const child = spawn('ssh', words, { windowsHide: true });
  const said = { stdout: '', stderr: '', isTooMuch: false };
  child.stdout.setEncoding('utf8').on('data', (text) => {
    said.stdout += text;
    if (said.stdout.length <= MOST_OUTPUT) return;
    said.isTooMuch = true;
    child.stdout.destroy();
    child.kill();
  });
  child.stderr.setEncoding('utf8').on('data', (text) => {
    said.stderr = (said.stderr + text).slice(-KEPT_ERRORS);
  });
  child.stdin.on('error', () => {}); // It has ended, and its exit code tells why.
  return { child, said };
}

/** One run of `ssh`. A time-out (0 is none) ends only this side: the command there goes on. */
export function runSsh(words: string[], input: string, timeoutMs: number): Promise<SshOutcome> {
  return new Promise((resolve, reject) => {
    const { child, said } = startSsh(words);
    function giveUp(): void {
      child.kill();
      reject(new RemoteError('timeout', { seconds: timeoutMs / 1000 }, 'ssh.noAnswer'));
    }
    const timer = timeoutMs > 0 ? setTimeout(giveUp, timeoutMs) : undefined;
    child.on('error', () => reject(new RemoteError('ssh-missing')));
    child.on('close', (code) => {
      clearTimeout(timer);
      if (said.isTooMuch) reject(new RemoteError('too-large'));
      else resolve({ code, ...said });
    });
    child.stdin.end(input);
  });
}

/** A login that lasts. It runs `cat` on our pipe, so it ends with this process, however that ends. */
export function holdSsh(login: SshLogin, options: string[], onEnd: () => void) {
  const { child, said } = startSsh([...sshArguments(login, options), 'cat']);
  const mark = randomUUID();
  const timer = setTimeout(() => child.kill(), LOGIN_MS);
  const ready = new Promise<void>((resolve, reject) => {
    let tail = '';
    child.stdout.on('data', (text) => {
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
