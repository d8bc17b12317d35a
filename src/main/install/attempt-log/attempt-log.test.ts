/*
 * Runs install attempts against a fresh temporary log root for each test and reads the written
 * JSON lines back. Most go through the wrapper and the recorders captured inside it; the Windows
 * test opens its attempts directly, to supply its own privacy checks. Causes of an abandoned log
 * collect in one shared array that is emptied before each test.
 */
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RunFailure } from '../run-failure.ts';
import { openAttempt } from './attempt.ts';
import { captureInstallEventRecorder, captureOutputRecorder, withBackendInstallLog } from './index.ts';

let logRoot: string;
const causes: string[] = [];
/**
 * A function, since `logRoot` is only assigned before each test.
 */
const options = () => ({
  logRoot,
  operation: 'install' as const,
  target: 'v1',
  onIncomplete: (cause: string) => void causes.push(cause),
});

beforeEach(() => {
  logRoot = mkdtempSync(join(tmpdir(), 'install-log-'));
  causes.length = 0;
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => rmSync(logRoot, { recursive: true, force: true }));

/**
 * Joins the records of all attempts under the root; the trim keeps the last newline from yielding
 * an empty line, which wouldn't parse.
 */
function records() {
  const all = join(logRoot, 'backend-installs');
  return readdirSync(all).flatMap((name) =>
    readFileSync(join(all, name, 'attempt.jsonl'), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line)),
  );
}

test('a failed run leaves a private record of what happened', async () => {
  const failure = new RunFailure('installer-failed');
  const run = withBackendInstallLog(options(), async () => {
    const record = captureInstallEventRecorder();
    record('stage', { step: 2, password: 'x' });
    record('stage', { step: 9 });
    await new Promise((resolve) => setTimeout(resolve));
    record('exit', { code: 1, signal: null });
    throw failure;
  });
  await expect(run).rejects.toBe(failure);
  const written = records();
  expect(written.map(({ event, seq }) => [event, seq])).toEqual([
    ['begin', 1],
    ['stage', 2],
    ['stage', 3],
    ['exit', 4],
    ['terminal', 5],
  ]);
  // Vetting drops a field alone and keeps its record: the stage without a step still has number 3.
  expect(written[1]).not.toHaveProperty('password');
  expect(written[2]).not.toHaveProperty('step');
  // The code and signal come from the exit event, which the log remembers for its terminal record.
  expect(written[4]).toMatchObject({ result: 'error', code: 1, signal: null, cause: 'installer-failed' });
  const all = join(logRoot, 'backend-installs');
  const file = join(all, readdirSync(all)[0] ?? '', 'attempt.jsonl');
  expect([all, join(file, '..'), file].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o700, 0o600]);
});

test('a flood of output is cut, and the end is still told', async () => {
  await withBackendInstallLog(options(), () => {
    const record = captureOutputRecorder();
    // 400 lines of 1000 characters exceed the 262,144 bytes allowed. Output stops 8192 bytes short
    // of that, which leaves room for the three records expected below.
    for (let line = 0; line < 400; line++) record('output', { stream: 'stdout', text: 'x'.repeat(1000) });
    captureInstallEventRecorder()('exit', { code: 0, signal: null });
  });
  const written = records();
  expect(written.map(({ event }) => event).slice(-3)).toEqual(['truncated', 'exit', 'terminal']);
  expect(JSON.stringify(written).length).toBeLessThan(262_144);
});

test.each([['a folder that others can read', (all: string) => chmodSync(all, 0o755)]])(
  '%s: the run goes on without a log',
  async (_, spoil) => {
    const all = join(logRoot, 'backend-installs');
    mkdirSync(all, { mode: 0o700 });
    spoil(all);
    const before = readdirSync(all).length;
    expect(await withBackendInstallLog(options(), () => 'done')).toBe('done');
    // Told once, although the begin and terminal steps still follow: after the first failure they
    // write nothing.
    expect(causes).toEqual(['log-io']);
    expect(readdirSync(all)).toHaveLength(before);
  },
);

test('on Windows nothing is written before the folder is proved private', async () => {
  const proof = Promise.withResolvers<void>();
  const attempt = openAttempt(options(), 'win32', { busy: () => false, makePrivate: () => proof.promise });
  attempt.event('stage', { step: 1 });
  const [folder] = readdirSync(join(logRoot, 'backend-installs'));
  expect(readdirSync(join(logRoot, 'backend-installs', `${folder}`))).toEqual([]);
  proof.resolve();
  // The terminal record is queued too, since the file opens only after the awaited proof; then all
  // three are written in order.
  await attempt.finish('success');
  expect(records().map(({ event }) => event)).toEqual(['begin', 'stage', 'terminal']);

  const refused = openAttempt(options(), 'win32', { busy: () => true, makePrivate: async () => {} });
  await refused.finish('success');
  // Only the second attempt has failed, and before it made a folder.
  expect(causes).toEqual(['native-busy']);
});

test('the oldest attempt makes room for a new one', async () => {
  // Two more than are kept; making room must not count as a log failure.
  for (let attempt = 0; attempt < 34; attempt++) await withBackendInstallLog(options(), () => {});
  expect(causes).toEqual([]);
  expect(readdirSync(join(options().logRoot, 'backend-installs'))).toHaveLength(32);
});
