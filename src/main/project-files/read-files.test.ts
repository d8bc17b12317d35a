import { execFileSync } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readImageFile, readTextFile } from './read-files.ts';

async function file(name: string, content: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'quorvel-files-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  await writeFile(join(folder, name), content);
  return join(folder, name);
}

test('a text is cut at the limit, never inside a character', async () => {
  const path = await file('a.txt', 'ab新话');
  expect(await readTextFile(path, 8)).toEqual({ content: 'ab新话', truncated: false });
  expect(await readTextFile(path, 6)).toEqual({ content: 'ab新', truncated: true });
  expect(await readTextFile(`${path}.missing`)).toBeNull();
});

test.skipIf(process.platform === 'win32')('a pipe is not waited for', async () => {
  const path = await file('a.txt', '');
  execFileSync('mkfifo', [`${path}.png`]);
  expect(await readTextFile(`${path}.png`)).toBeNull();
  expect(await readImageFile(`${path}.png`)).toBeNull();
});

test('only images become data URLs', async () => {
  expect(await readImageFile(await file('a.PNG', 'x'))).toBe('data:image/png;base64,eA==');
  expect(await readImageFile(await file('a.txt', 'x'))).toBeNull();
});
