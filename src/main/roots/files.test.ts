import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createFileOnce, replaceFile } from './files.ts';
import { killedAtStep } from './killed-at-step.fixture.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quorvel-files-'));
  file = join(folder, 'record');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('a process killed anywhere while it claims a name leaves the whole claim or none', () => {
  let step = 0;
  while (killedAtStep(step, 'files.ts', 'createFileOnce', file, 'the first claim')) {
    const claimed = existsSync(file);
    if (claimed) expect(readFileSync(file, 'utf8')).toBe('the first claim');
    expect(createFileOnce(file, 'the second claim')).toBe(!claimed);
    rmSync(file);
    step += 1;
  }
  expect(step).toBeGreaterThan(2);
});

test('a process killed anywhere while it replaces a file leaves the old content or the new', () => {
  let step = 0;
  writeFileSync(file, 'old');
  while (killedAtStep(step, 'files.ts', 'replaceFile', file, 'new content')) {
    expect(readFileSync(file, 'utf8')).toBe('old');
    step += 1;
  }
  expect(step).toBeGreaterThan(2);
  expect(readFileSync(file, 'utf8')).toBe('new content');
});

test('files are private, and nothing else stays behind', () => {
  expect(createFileOnce(file, 'mine')).toBe(true);
  expect(createFileOnce(file, 'yours')).toBe(false);
  replaceFile(join(folder, 'other'), 'text');
  expect(readFileSync(file, 'utf8')).toBe('mine');
  expect(readdirSync(folder).sort()).toEqual(['other', 'record']);
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
});
