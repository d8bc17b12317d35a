/** The application's end of the helper: starts it, hands it one sealed login, and trusts nothing that comes back. */
import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import {
  type ExchangeError,
  encodeLegacyRequest,
  fitsCipher,
  LEGACY_HELPER_MODE,
  LENGTH_BYTES,
  type LegacyCandidate,
  MAX_LEGACY_FRAME,
  parseLegacyResponse,
  SCRATCH_PREFIX,
  SCRATCH_SWITCH,
} from './frames.ts';

const LEGACY_HELPER_TIMEOUT_MS = 5000;
const KILL_AFTER_MS = 500;
const GIVE_UP_AFTER_MS = 1500;
const INHERITED = ['PATH', 'HOME', 'USER', 'LOGNAME', 'TMPDIR', 'LANG', 'LC_ALL', 'LC_CTYPE', 'SHELL'];

/** Where the application runs, and how it starts itself. */
export interface LegacyHelper {
  platform: NodeJS.Platform;
  executable: string;
  /** What stands before the helper's switches. */
  words: string[];
  timeoutMs?: number;
}

export const ownHelper = (): LegacyHelper => ({
  platform: process.platform,
  executable: process.execPath,
  words: process.argv.slice(1, 2),
});

const failed = (code: ExchangeError): LegacyCandidate => ({ kind: 'error', code });

function startHelper({ executable, words }: LegacyHelper, scratch: string): ChildProcess {
  return spawn(executable, [...words, LEGACY_HELPER_MODE, SCRATCH_SWITCH + scratch], {
    env: Object.fromEntries(Object.entries(process.env).filter(([name]) => INHERITED.includes(name))),
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
}

function askHelper(child: ChildProcess, cipher: Uint8Array, timeoutMs: number): Promise<LegacyCandidate> {
  const nonce = randomBytes(16).toString('hex');
  const answer = Promise.withResolvers<LegacyCandidate>();
  const timers = [setTimeout(() => stop('helper-timeout'), timeoutMs)];
  let reply = Buffer.alloc(0);
  let stopped: ExchangeError | undefined;
  let closed = false;

  function stop(code: ExchangeError): void {
    if (stopped || closed) return;
    stopped = code;
    child.kill('SIGTERM');
    timers.push(
      setTimeout(() => child.kill('SIGKILL'), KILL_AFTER_MS),
      setTimeout(() => answer.resolve(failed('helper-exit-unconfirmed')), GIVE_UP_AFTER_MS),
    );
  }

  child.on('error', () => stop('helper-launch-failed'));
  child.on('close', (code) => {
    closed = true;
    if (stopped || code !== 0) answer.resolve(failed(stopped ?? 'helper-exit-failed'));
    else answer.resolve(parseLegacyResponse(reply, nonce));
  });
  const [toHelper, fromHelper] = (child.stdio?.slice(3) ?? []) as [Writable?, Readable?];
  if (!toHelper || !fromHelper) stop('helper-io-failed');
  for (const pipe of [toHelper, fromHelper]) pipe?.on('error', () => stop('helper-io-failed'));
  fromHelper?.on('data', (bytes: Buffer) => {
    if (!stopped) reply = Buffer.concat([reply, bytes]);
    if (reply.length > MAX_LEGACY_FRAME + LENGTH_BYTES) stop('helper-output-invalid');
  });
  if (child.pid) toHelper?.end(encodeLegacyRequest(cipher, nonce));
  return answer.promise.finally(() => timers.forEach(clearTimeout));
}

/** Runs the helper once. Never rejects. */
export async function recoverLegacyCandidate(cipher: Uint8Array, helper: LegacyHelper): Promise<LegacyCandidate> {
  if (helper.platform !== 'darwin') return failed('helper-parent-not-ready');
  if (!fitsCipher(cipher)) return failed('helper-input-invalid');
  let scratch: string | undefined;
  let candidate: LegacyCandidate;
  try {
    scratch = await mkdtemp(join(await realpath(tmpdir()), SCRATCH_PREFIX)); // made for its owner alone
    candidate = await askHelper(startHelper(helper, scratch), cipher, helper.timeoutMs ?? LEGACY_HELPER_TIMEOUT_MS);
  } catch {
    candidate = failed('helper-launch-failed'); // no folder, or no process
  }
  const mayStillRun = candidate.kind === 'error' && candidate.code === 'helper-exit-unconfirmed';
  if (!scratch || mayStillRun) return candidate;
  return rm(scratch, { recursive: true, force: true }).then(
    () => candidate,
    () => failed('helper-cleanup-failed'),
  );
}
