/*
 * Reads real named pipes that a shell loop serves in the role of a secret manager, so the tests
 * are skipped on Windows. `readWholeFile` remembers answers by path for the life of the process;
 * the new folder for each test keeps them apart.
 */
import { execFileSync, spawn } from 'node:child_process';
import { lstatSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { createCachedReader } from './cached-read.ts';
import { fileBytes } from './publish.ts';
import { changeSharedFile } from './shared-file.ts';
import { askPipe } from './whole-file.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quorvel-pipe-'));
  file = join(folder, '.env');
  execFileSync('mkfifo', [file]);
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** As a secret manager does: it writes for each reader anew, and is away in between. */
function serve(script: string) {
  // The path arrives as `$0`. Opening the pipe for writing blocks until a reader comes, and `exit`
  // ends the loop once that fails, as when the folder is gone.
  const manager = spawn('sh', ['-c', `while true; do { ${script}; } > "$0" || exit; sleep 0.05; done`, file]);
  onTestFinished(() => void manager.kill());
}

test.skipIf(process.platform === 'win32')('a named pipe that is served reads like a file, time and again', () => {
  // The text is 200,012 bytes long and one read takes at most 65,536, so it comes in at least four
  // pieces, with silent moments between them.
  const text = `KEY=${'x'.repeat(200_000)}\nLAST=1\n`;
  serve(`sleep 0.1; printf 'KEY='; head -c 200000 /dev/zero | tr '\\0' x; sleep 0.1; printf '\\nLAST=1\\n'`);
  const read = createCachedReader((found) => found);
  for (let time = 0; time < 3; time++) {
    expect(fileBytes(file)?.toString()).toBe(text);
    expect(read(file)).toBe(text);
  }
});

test.skipIf(process.platform === 'win32')(
  'a pipe is asked once, and again only on purpose; a refusal then leaves what it gave',
  async () => {
    const asked = join(folder, 'asked');
    const answer = join(folder, 'answer');
    writeFileSync(answer, 'KEY=1');
    // Each question adds a line to `asked`, which `times` counts.
    serve(`echo x >> '${asked}'; sleep 0.2; cat '${answer}'`);
    const read = createCachedReader((found) => found);
    const times = () => readFileSync(asked, 'utf8').split('\n').length - 1;
    expect([read(file), read(file), fileBytes(file)?.toString()]).toEqual(['KEY=1', 'KEY=1', 'KEY=1']);
    // The manager stands ready for the next reader.
    const first = times();
    for (const [given, kept] of [
      ['KEY=2', 'KEY=2'],
      ['', 'KEY=2'],
    ] as const) {
      writeFileSync(answer, given);
      const before = read(file);
      // The second call joins the question that is already open, and a reader meanwhile still gets
      // the old answer.
      const asking = Promise.all([askPipe(file), askPipe(file)]);
      expect(read(file)).toBe(before);
      await asking;
      // The answer is younger than five seconds, so this call asks nothing.
      await askPipe(file, 5000);
      expect(read(file)).toBe(kept);
    }
    // The two rounds make six calls of `askPipe`, but need only one question each.
    expect(times() - first).toBeLessThanOrEqual(3);
  },
);

test.skipIf(process.platform === 'win32')('no file with the secrets takes the place of the pipe', () => {
  serve(`echo KEY=secret`);
  // Swapping in an ordinary file would put the secret on the disk and end the pipe.
  expect(() => changeSharedFile(file, (text) => `${text}MORE=1`)).toThrow(
    expect.objectContaining({ code: 'file-read-only' }),
  );
  expect(lstatSync(file).isFIFO()).toBe(true);
});

test.skipIf(process.platform === 'win32')('one without a writer is unreadable, and soon known as such', () => {
  const start = performance.now();
  // The first read waits about a second for a writer. The path then counts as deserted for ten
  // seconds, so the other 19 give up at once instead of taking 20 seconds together.
  for (let time = 0; time < 20; time++) expect(() => fileBytes(file)).toThrow(file);
  expect(performance.now() - start).toBeLessThan(3000);
});
