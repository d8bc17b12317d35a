import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { RemoteError } from '../../failure.ts';
import { lineFailure, type SshLogin, sshArguments } from './words.ts';

const LOGIN_MS = 30_000;

function startSsh(words: string[]) {
  const child = spawn('ssh', words, { windowsHide: true });
  const said = { stdout: '', stderr: '' };
  for (const name of ['stdout', 'stderr'] as const) {
    child[name].setEncoding('utf8').on('data', (text) => {
      said[name] += text;
    });
  }
  child.stdin.on('error', () => {}); // It has ended, and its exit code tells why.
  return { child, said };
}

export interface SshOutcome {
  code: number | null;
  stdout: string;
  stderr: string;
}

/** One run of `ssh`. A time-out (0 is none) ends only this side: the command there goes on. */
export function runSsh(words: string[], input: string, timeoutMs: number): Promise<SshOutcome> {
  return new Promise((resolve, reject) => {
    const { child, said } = startSsh(words);
    function giveUp(): void {
      child.kill();
      reject(new RemoteError('timeout', { ms: timeoutMs }));
    }
    const timer = timeoutMs > 0 ? setTimeout(giveUp, timeoutMs) : undefined;
    child.on('error', () => reject(new RemoteError('ssh-missing')));
    child.on('close', (code) => {
      clearTimeout(timer);
      resolve({ code, ...said });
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
    child.stdout.on('data', () => said.stdout.includes(mark) && resolve());
    child.on('error', () => reject(new RemoteError('ssh-missing')));
    child.on('close', () => reject(lineFailure(login, said.stderr)));
  }).finally(() => clearTimeout(timer));
  child.on('close', onEnd);
  child.stdin.write(`${mark}\n`);
  return { ready, end: () => void child.kill() };
}
