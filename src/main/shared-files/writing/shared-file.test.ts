/*
 * Runs `changeSharedFile` and `publishIfUnchanged` on real files in a temporary folder that is new
 * for each test. Where another process matters, `program` builds the source of a child Node
 * process that shares the file's path, so kills, parallel writers and slow savers are real.
 * Elsewhere the other writer is played inside the `edit` callback or by a replaced `pause`. The
 * checks look at the text that is left and at whether staging files stay behind.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { pause } from '../../../platform/files/index.ts';
import { changeSharedFile, publishIfUnchanged } from './shared-file.ts';

// With `spy` the real functions keep running, so only the test that replaces `pause` sees another
// behaviour.
vi.mock(import('../../../platform/files/index.ts'), { spy: true });

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quorvel-shared-'));
  file = join(folder, 'config.yaml');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The lock file that `alone` makes beside the target is not deleted after use, so it is left out;
 * a forgotten staging file still shows.
 */
const visible = () => readdirSync(folder).filter((name) => !name.endsWith('.lock'));

/** Runs a program that has `changeSharedFile`, `fs` and the file's path. */
function program(source: string): string[] {
  // As a JSON literal the path survives being pasted into source, even with backslashes or quotes
  // in it.
  const module = JSON.stringify(join(import.meta.dirname, 'shared-file.ts'));
  return [
    '--input-type=module',
    '-e',
    `import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    const { changeSharedFile } = await import(${module});
    const file = ${JSON.stringify(file)};
    ${source}`,
  ];
}

test('a change that is killed anywhere leaves the old file or the new one, and the next change tidies up', () => {
  // `step` is the number of wrapped calls that go through, counted over all six functions
  // together; the next one kills the process. A write that is hit first puts down three
  // characters, so a torn staging file is covered too. `syncBuiltinESMExports` is needed because
  // the modules import these functions by name.
  const killAt = (step: number) =>
    spawnSync(
      process.execPath,
      program(`let left = ${step};
        for (const name of ['openSync', 'writeFileSync', 'fsyncSync', 'closeSync', 'renameSync', 'rmSync']) {
          const real = fs[name];
          fs[name] = (...args) => {
            if (left-- > 0) return real(...args);
            if (name === 'writeFileSync') real(args[0], args[1].slice(0, 3));
            process.kill(process.pid, 'SIGKILL');
          };
        }
        syncBuiltinESMExports();
        changeSharedFile(file, () => 'new: text');`),
    );
  const seen = new Set<string>();
  /** A file that was just written is read twice, and each run has to take the same steps. */
  function restore(): void {
    writeFileSync(file, 'old: text');
    utimesSync(file, 1, 1);
  }
  let step = 0;
  restore();
  // Each round kills one call later than the last. The loop ends with the first child that gets
  // through all its calls, whose `signal` is then null.
  for (let run = killAt(step); run.signal === 'SIGKILL'; run = killAt(step)) {
    const text = readFileSync(file, 'utf8');
    seen.add(text);
    // The dead child may have left a staging file and held the lock; this change has to succeed
    // all the same and clear the folder.
    changeSharedFile(file, () => 'tidy');
    expect(visible()).toEqual(['config.yaml']);
    restore();
    step += 1;
  }
  // The last child was not killed, so its text must stand; a child that had merely crashed would
  // leave the old one.
  expect(readFileSync(file, 'utf8')).toBe('new: text');
  // Both texts must occur, which shows that kills fell before and after the swap. A torn "new"
  // would be a third entry.
  expect([...seen].sort()).toEqual(['new: text', 'old: text']);
});

test('two processes that change the same file at once lose nothing', async () => {
  writeFileSync(file, '');
  // Under this contention five attempts may not be enough, so the child takes "file-changed" as a
  // reason to start over and lets any other error end it with a nonzero code.
  const writers = ['a', 'b'].map((name) =>
    spawn(
      process.execPath,
      program(`for (let n = 0; n < 100; n += 1) {
        for (let done = false; !done; ) {
          try { done = changeSharedFile(file, (text) => text + '${name}' + n + ';'); }
          catch (error) { if (error.code !== 'file-changed') throw error; }
        }
      }`),
      { stdio: 'inherit' },
    ),
  );
  const codes = await Promise.all(writers.map(async (writer) => (await once(writer, 'exit'))[0]));
  expect(codes).toEqual([0, 0]);
  // Each entry ends with a semicolon, so the last piece of the split is empty and is dropped.
  const entries = readFileSync(file, 'utf8').split(';').slice(0, -1);
  // 200 different entries mean that none was lost, and a length of 200 that none was appended
  // twice.
  expect(new Set(entries).size).toBe(200);
  expect(entries).toHaveLength(200);
});

test('whoever planned a change on an older text hears that it changed', () => {
  writeFileSync(file, 'a: 1');
  const before = readFileSync(file);
  // Both texts are four bytes long, so a comparison of sizes alone would miss the change.
  writeFileSync(file, 'a: 2');
  expect(publishIfUnchanged(file, before, 'a: 3')).toBe(false);
  expect(readFileSync(file, 'utf8')).toBe('a: 2');
  expect(visible()).toEqual(['config.yaml']);
});

test('a writer that never rests ends the attempts', () => {
  let writes = 0;
  writeFileSync(file, '');
  expect(() =>
    changeSharedFile(file, () => {
      writes += 1;
      writeFileSync(file, String(writes));
      return 'mine';
    }),
  ).toThrow(expect.objectContaining({ code: 'file-changed' }));
  expect(readFileSync(file, 'utf8')).toBe(String(writes));
});

test('the file is private, a link stays a link even to nothing, and text that is not UTF-8 is not touched', () => {
  const real = join(folder, 'elsewhere', 'config.yaml');
  mkdirSync(join(folder, 'elsewhere'));
  writeFileSync(real, 'a: 1');
  symlinkSync(real, file);
  changeSharedFile(file, () => 'a: 2');
  expect(lstatSync(file).isSymbolicLink()).toBe(true);
  expect(readFileSync(real, 'utf8')).toBe('a: 2');
  if (process.platform !== 'win32') expect(statSync(real).mode & 0o777).toBe(0o600);

  // Now the link points to nothing, and the change has to create its target instead of replacing
  // the link.
  rmSync(real);
  changeSharedFile(file, () => 'a: 3');
  expect(readFileSync(real, 'utf8')).toBe('a: 3');
  // Only the folder of the link itself is created on demand, not that of its target, so the change
  // fails.
  rmSync(join(folder, 'elsewhere'), { recursive: true });
  expect(() => changeSharedFile(file, () => 'a: 4')).toThrow('ENOENT');
  expect(lstatSync(file).isSymbolicLink()).toBe(true);

  mkdirSync(join(folder, 'elsewhere'));
  writeFileSync(real, Buffer.from([0xc4, 0xe3]));
  expect(() => changeSharedFile(file, () => 'a: 3')).toThrow(
    expect.objectContaining({ code: 'file-not-utf8', line: 1 }),
  );
  expect(readFileSync(real)).toEqual(Buffer.from([0xc4, 0xe3]));
});

test.each([
  ['nothing', ''],
  ['half', 'a: 1\\n'],
])('a program that has saved %s of the file so far loses nothing', async (_, head) => {
  const saver = spawn(
    process.execPath,
    program(`const handle = fs.openSync(file, 'w');
      const rest = 'a: 1\\nb: 2\\n'.slice(fs.writeSync(handle, '${head}'));
      fs.writeSync(1, 'saving');
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 15);
      fs.writeSync(handle, rest);`),
  );
  // The child reports once the head is written and then rests 15 ms, so the change starts while
  // the file is incomplete.
  await once(saver.stdout, 'data');
  changeSharedFile(file, (text) => `${text}c: 3\n`);
  await once(saver, 'exit');
  expect(readFileSync(file, 'utf8')).toBe('a: 1\nb: 2\nc: 3\n');
});

test('a file that is still empty at the second look may yet be filled', () => {
  // Registered before anything is replaced, so the frozen clock and the fake `pause` don't reach
  // later tests even if an expectation fails.
  onTestFinished(() => void vi.resetAllMocks());
  writeFileSync(file, '');
  // With the clock held at the file's own write time the file never grows older, however slow the
  // machine is.
  vi.spyOn(Date, 'now').mockReturnValue(statSync(file).mtimeMs);
  let looks = 0;
  // No time passes here; the third call stands for the other program that fills the file at last.
  vi.mocked(pause).mockImplementation(() => {
    looks += 1;
    if (looks === 3) writeFileSync(file, 'a: 1\n');
  });
  changeSharedFile(file, (text) => `${text}b: 2\n`);
  expect(readFileSync(file, 'utf8')).toBe('a: 1\nb: 2\n');
});

test('a file that its owner made read-only stays', () => {
  writeFileSync(file, 'a: 1');
  chmodSync(file, 0o400);
  expect(() => changeSharedFile(file, () => 'a: 2')).toThrow(expect.objectContaining({ code: 'file-read-only', file }));
  // The refusal must leave neither a new text nor a staging file.
  expect([readFileSync(file, 'utf8'), visible()]).toEqual(['a: 1', ['config.yaml']]);
});
