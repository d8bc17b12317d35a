/*
 * Checks which pictures end up on a user message when history is merged, working on real files in
 * a temporary home instead of mocks. Before each test a new home with an empty image folder is
 * made and the environment pointed at it; afterwards both are undone. Most tests write files, pass
 * a text that names them through one helper, and compare the resulting attachment ids, while the
 * last two pass attachments in directly.
 */
import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { HistoryUserItem } from '../../../shared/history/items.ts';
import { mergeStoredPromptImageAttachments } from './merge.ts';

/**
 * The eight signature bytes of a PNG and one more; the format check reads no further, so this
 * passes as a whole image.
 */
const PNG = Buffer.from('89504e470d0a1a0a00', 'hex');
let home: string;
let images: string;

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'images-')));
  images = join(home, 'images');
  mkdirSync(images);
  vi.stubEnv('OSTREL_HOME', home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const upload = (n: number, ext = 'png') => join(images, `upload_20260101_120000_${n}.${ext}`);
/**
 * The id is fixed at 5, which is why 5 appears in the expected attachment ids. The map is empty,
 * so images can come only from the text or from the attachments given here.
 */
async function merged(content: string, attachments?: HistoryUserItem['attachments'], profile = 'default') {
  const item: HistoryUserItem = { kind: 'user', id: 5, content, ...(attachments && { attachments }) };
  const [result] = await mergeStoredPromptImageAttachments([item], new Map(), profile);
  return result as HistoryUserItem;
}
const ids = (item: HistoryUserItem) => (item.attachments ?? []).map((it) => it.id);

test('the images that a message names are shown, those of other files are not', async () => {
  writeFileSync(upload(0), PNG);
  // GIF bytes under a .png name: the content must match the type that the extension gives.
  writeFileSync(upload(1), 'GIF89a');
  writeFileSync(upload(2), '');
  symlinkSync(upload(0), upload(3));
  writeFileSync(upload(4), PNG);
  // A second hard link raises the link count of upload 4 to 2, and only files with a count of 1
  // are read.
  linkSync(upload(4), join(home, 'second-name'));
  writeFileSync(upload(5, 'gif'), 'GIF89a');
  writeFileSync(upload(6), PNG);
  // Lengthening keeps the PNG signature and fills up with zeros, so the size alone, one byte over
  // 50 MiB, rules this file out.
  truncateSync(upload(6), 52_428_801);
  const elsewhere = join(home, 'other', 'images');
  mkdirSync(elsewhere, { recursive: true });
  writeFileSync(join(elsewhere, 'upload_20260101_120000_7.png'), PNG);
  const paths = [0, 1, 2, 3, 4].map((n) => upload(n));
  const lines = [...paths, upload(5, 'gif'), upload(6), join(elsewhere, 'upload_20260101_120000_7.png')];
  const content = ['Look', ...lines.map((path) => `@image:${path}`), '[image]', ''].join('\n');
  const item = await merged(content);
  // The last number is the place among the named paths, counted before any are refused: the GIF is
  // sixth, so it gets 5 although it is the second image shown.
  expect(ids(item)).toEqual(['db-upload-5-0', 'db-upload-5-5']);
  expect(item.content).toBe(content);
});

test('the images of a profile that came from another path or system are those in its own folder', async () => {
  writeFileSync(upload(0), PNG);
  const name = 'upload_20260101_120000_0.png';
  const paths = [`/home/other/.ostrel/images/${name}`, `C:\\Users\\me\\.ostrel\\profiles\\work\\images\\${name}`];
  // Only the file name is taken from each path, so both lead to the same file, which is shown
  // twice.
  expect(ids(await merged(paths.map((path) => `@image:${path}`).join('\n')))).toEqual([
    'db-upload-5-0',
    'db-upload-5-1',
  ]);
  for (const path of paths)
    expect(ids(await merged(`Look\n[Image attached at: ${path}]`))).toEqual(['db-fallback-att-5-0']);
});

test('a folder that leads elsewhere is not read', async () => {
  writeFileSync(upload(0), PNG);
  renameSync(images, join(home, 'real'));
  symlinkSync(join(home, 'real'), images);
  // The folder now resolves to "real" instead of "images", so it is refused before the file in it
  // is looked at.
  expect(ids(await merged(`@image:${upload(0)}`))).toEqual([]);
});

test('an image that the model couldn’t see is read from the image folder only', async () => {
  writeFileSync(upload(0), PNG);
  writeFileSync(join(home, 'private.png'), PNG);
  const shown = await merged(`What is it?\n\n[Image attached at: ${upload(0)}]\n[screenshot]`);
  expect([shown.content, ids(shown)]).toEqual(['What is it?', ['db-fallback-att-5-0']]);
  for (const path of [join(home, 'private.png'), join(images, '..', 'private.png'), '//host/share/a.png']) {
    expect(ids(await merged(`Look\n[Image attached at: ${path}]`))).toEqual([]);
  }
});

test('of more images than an answer can carry the latest are shown', async () => {
  const dataUrl = 'x'.repeat(30_000_000);
  const image = { id: 'x', kind: 'image', name: 'a.png', mime: 'image/png', size: 1, dataUrl } as const;
  const items = ['', 'second', 'third'].map(
    (content, id): HistoryUserItem => ({ kind: 'user', id, content, attachments: [image] }),
  );
  const merged = await mergeStoredPromptImageAttachments(items, new Map(), 'default');
  // The two latest take 60 million characters together. The oldest loses its attachment, and its
  // empty text becomes a mark.
  expect(merged[0]).toEqual({ kind: 'user', id: 0, content: '[image]' });
  expect(merged.slice(1)).toEqual(items.slice(1));
});

test('marks of images go only where the images are shown', async () => {
  const image = {
    id: 'x',
    kind: 'image',
    name: 'a.png',
    mime: 'image/png',
    size: 1,
    dataUrl: 'data:image/png;base64,AA',
  } as const;
  expect((await merged('Look\n[screenshot]', [image])).content).toBe('Look');
  expect((await merged('Look\n[screenshot]')).content).toBe('Look\n[screenshot]');
});
