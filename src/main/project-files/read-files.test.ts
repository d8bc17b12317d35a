/*
 * Checks how a file's beginning becomes text, whatever its encoding, and how an image becomes a
 * data URL. Each case writes exact bytes to a file of its own and reads them back, so limits and
 * encodings are tested on real reads.
 */
import { execFileSync } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readImageFile, readTextFile } from './read-files.ts';

/**
 * Must be called while a test runs, because the folder's removal is tied to the end of that test.
 */
async function file(name: string, content: string | Uint8Array): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'quorvel-files-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  await writeFile(join(folder, name), content);
  return join(folder, name);
}

test('a text is cut at the limit, never inside a character', async () => {
  const path = await file('a.txt', 'ab新话');
  expect(await readTextFile(path, 8)).toEqual({ content: 'ab新话', truncated: false });
  // The text has 1 + 1 + 3 + 3 = 8 bytes, so a limit of 8 cuts nothing. A limit of 6 ends one byte
  // into the last character, and the text goes back to 5 bytes.
  expect(await readTextFile(path, 6)).toEqual({ content: 'ab新', truncated: true });
  expect(await readTextFile(`${path}.missing`)).toBeNull();
});

test.each([
  // "姓名,城市" and "张三,北京", as a table program on a Chinese Windows saves them.
  ['a Chinese code page', 'd0d5c3fb2cb3c7cad00d0ad5c5c8fd2cb1b1bea90d0a', '姓名,城市\r\n张三,北京\r\n'],
  ['UTF-16, little end first', 'fffe2d4e87656100', '中文a'],
  ['UTF-16, big end first', 'feff4e2d65870061', '中文a'],
  ['UTF-8 with a mark', 'efbbbfe4b8ade69687', '中文'],
  ['UTF-8 with a bad byte', 'e4b8ade69687ff0ae4b8ade69687', '中文\uFFFD\n中文'],
  ['Western letters of one byte', '636166e92c20e9746569676e', 'caf\uFFFD, \uFFFDteign'],
])('%s is read', async (_encoding, bytes, content) => {
  expect(await readTextFile(await file('a.csv', Buffer.from(bytes, 'hex')))).toEqual({ content, truncated: false });
});

test('a cut through a character of a Chinese code page leaves that one out', async () => {
  // Four characters of two bytes each: a limit of 5 ends inside the third, which leaves two.
  const path = await file('a.txt', Buffer.from('d0d5c3fbb3c7cad0', 'hex'));
  expect(await readTextFile(path, 5)).toEqual({ content: '姓名', truncated: true });
});

test.skipIf(process.platform === 'win32')('a pipe is not waited for', async () => {
  const path = await file('a.txt', '');
  // The name ends in `.png` so that the image reader gets past its check of the type and meets the
  // pipe too.
  execFileSync('mkfifo', [`${path}.png`]);
  expect(await readTextFile(`${path}.png`)).toBeNull();
  expect(await readImageFile(`${path}.png`)).toBeNull();
});

test('only images become data URLs', async () => {
  // The type comes from the name, in capitals too, and not from the content, which is the single
  // letter `x`.
  expect(await readImageFile(await file('a.PNG', 'x'))).toBe('data:image/png;base64,eA==');
  expect(await readImageFile(await file('a.txt', 'x'))).toBeNull();
});
