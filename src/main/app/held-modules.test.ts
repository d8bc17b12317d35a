/*
 * Runs a small program in a Node process of its own, because module hooks count for a whole
 * process and the program deletes the folder it was started from.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';

/**
 * The folder goes after `holdModules` and before the import, so `late.js`, and `word.js` through
 * it, can come only from the files held open.
 */
const PROGRAM = `
  import { rmSync } from 'node:fs';
  import { holdModules } from ${JSON.stringify(new URL('held-modules.ts', import.meta.url).href)};
  holdModules(import.meta.dirname);
  rmSync(import.meta.dirname, { recursive: true });
  console.log((await import('./late.js')).word);`;

test('a module loads, with what it imports, after an upgrade has taken its file away', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvel-held-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const files = {
    'main.mjs': PROGRAM,
    'late.js': "export * from './word.js';",
    'word.js': "export const word = 'old';",
  };
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text);
  expect((await promisify(execFile)(process.execPath, [join(folder, 'main.mjs')])).stdout).toBe('old\n');
});
