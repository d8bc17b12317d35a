import { randomBytes } from 'node:crypto';
import { link, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { type Packed, packTar, packZip } from '../../../scripts/pack.ts';
import { entrySegments } from './entry-path.ts';
import { extractArchive } from './extract.ts';
import { extractToTemp, tree, treeDigest } from './index.ts';
import type { ExtractOptions } from './writer.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'archives-'));
});
afterEach(() => rm(folder, { recursive: true }));

async function unpack(name: string, bytes: Buffer, options?: ExtractOptions): Promise<string> {
  await writeFile(join(folder, name), bytes);
  if (!options) return extractToTemp(join(folder, name), folder);
  const out = await mkdtemp(join(folder, 'out-'));
  await extractArchive(join(folder, name), out, options);
  return out;
}

const good: Packed = { name: 'a/说明.md', content: 'text' };
const large: Packed = { name: 'large', content: randomBytes(300_000) };

describe.each<[string, (entries: Packed[]) => Buffer | Promise<Buffer>]>([
  ['a.ZIP', packZip],
  ['a.tar', packTar],
  ['a.tar.gz', async (entries) => gzipSync(await packTar(entries))],
])('%s', (name, pack) => {
  test('is unpacked', async () => {
    const out = await unpack(name, await pack([{ name: './', type: 'directory' }, good, { name: 'empty' }, large]));
    expect(Object.keys(await tree(out, 1e6))).toEqual(['a/说明.md', 'empty', 'large']);
    expect((await readFile(join(out, 'large'))).equals(large.content as Buffer)).toBe(true);
  });

  test.each<[Packed, string]>([
    [{ name: 'link', type: 'symlink', content: '/etc' }, 'archive-unsafe-entry'],
    [{ name: 'pipe', type: 'fifo' }, 'archive-unsafe-entry'],
    [{ name: 'a/../../out' }, 'archive-unsafe-entry'],
    [{ name: '..\\out' }, 'archive-unsafe-entry'],
    [{ name: '/tmp/out' }, 'archive-unsafe-entry'],
    [{ name: 'C:out' }, 'archive-unsafe-entry'],
    [good, 'archive-damaged'],
    [{ name: 'a/说明.md/below' }, 'archive-damaged'],
  ])('fails whole for %j, and leaves nothing', async (entry, code) => {
    await expect(unpack(name, await pack([good, entry, large]))).rejects.toMatchObject({ code, entry: entry.name });
    expect(await readdir(folder)).toEqual([name]);
  });

  test.each([0, 1024, 150_000])('cut after %i bytes is damaged', async (length) => {
    const cut = (await pack([good, large])).subarray(0, length);
    await expect(unpack(name, cut)).rejects.toThrow('archive-damaged');
  });

  test('stops at the limits, and when it is called off', async () => {
    const bytes = await pack([good, large]);
    await expect(unpack(name, bytes, { maxBytes: 299_999 })).rejects.toThrow('archive-too-large');
    await expect(unpack(name, bytes, { signal: AbortSignal.abort() })).rejects.toThrow('archive-cancelled');
    const many = await pack(Array(20_001).fill({ name: 'a/', type: 'directory' }));
    await expect(unpack(name, many)).rejects.toThrow('archive-too-many-files');
  });
});

test('a zip that lies about its content is refused', async () => {
  await expect(unpack('a.zip', packZip([{ ...large, claimedSize: 10 }]))).rejects.toThrow('archive-damaged');
  await expect(unpack('a.zip', packZip([{ ...good, claimedSize: 2 ** 31 }]))).rejects.toThrow('archive-too-large');
  const flipped = packZip([large]);
  flipped.writeUInt8(flipped.readUInt8(1000) ^ 1, 1000);
  await expect(unpack('a.zip', flipped)).rejects.toThrow('archive-damaged');
});

test('a tar of nothing but padding ends too', async () => {
  const padding = Buffer.concat(Array(200).fill(gzipSync(Buffer.alloc(1 << 20))));
  await expect(unpack('a.tgz', padding, { maxBytes: 1 })).rejects.toThrow('archive-too-large');
});

test('a script stays executable, and gets no other right; from a zip only where that is asked for', async () => {
  const entries = [
    { name: 'run', mode: 0o4777 },
    { name: 'text', mode: 0o666 },
  ];
  const modes = (out: string) =>
    Promise.all(entries.map(async ({ name }) => (await stat(join(out, name))).mode & 0o7777));
  expect(await modes(await unpack('a.tar', await packTar(entries)))).toEqual([0o700, 0o600]);
  expect(await modes(await unpack('a.zip', packZip(entries)))).toEqual([0o700, 0o600]);
  expect(await modes(await unpack('a.zip', packZip(entries), {}))).toEqual([0o600, 0o600]);
});

test.each(['a/NUL.txt', 'a.md:stream', 'a/.. /b'])('%s is no file on Windows', (name) => {
  expect(entrySegments(name, 'win32')).toBeUndefined();
  expect(entrySegments(name, 'linux')).toBeDefined();
});

describe('a tree', () => {
  async function put(path: string): Promise<void> {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), 'abc');
  }

  test('lists depth first, and its digest follows every file', async () => {
    for (const path of ['a.txt', 'a/z', '__proto__', 'B']) await put(path);
    const before = await tree(folder, 12);
    expect(Object.keys(before)).toEqual(['B', '__proto__', 'a/z', 'a.txt']);
    await writeFile(join(folder, '__proto__'), 'abd');
    expect(treeDigest(await tree(folder, 12))).not.toBe(treeDigest(before));
  });

  test.each<[string, () => Promise<unknown>]>([
    ['empty-package', () => mkdir(join(folder, 'empty'))],
    ['unsafe-name', () => put('dot.')],
    ['unsafe-link', () => symlink('/etc', join(folder, 'link'))],
    ['unsafe-file', () => put('a').then(() => link(join(folder, 'a'), join(folder, 'b')))],
    ['expanded-size', () => put('a').then(() => put('b'))],
  ])('refuses with %s', async (code, arrange) => {
    await arrange();
    await expect(tree(folder, 5)).rejects.toThrow(code);
  });
});

test.each([
  ['参考/模板.md', 'b2cebfbc2fc4a3b0e52e6d64'],
  ['résumé.md', '728273756d822e6d64'],
])('a zip from an older packer keeps the name %s', async (name, bytes) => {
  const out = await unpack('a.zip', packZip([{ name, rawName: Buffer.from(bytes, 'hex') }]));
  expect(Object.keys(await tree(out, 1e6))).toEqual([name]);
});
