/*
 * Checks the handles that `prepareFileReplacement` and `prepareFileRemoval` give, and
 * `removeIfUnchanged`, on real files in a folder made anew for each test. Preparing a replacement
 * stages the new bytes, `publish` swaps them in if the target still holds the earlier ones, and
 * `rollback` brings those back. Many expectations call several operations inside one array; they
 * run from left to right, so their order is part of the test.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { fileBytes } from './publish.ts';
import { prepareFileRemoval, prepareFileReplacement, removeIfUnchanged } from './staged-change.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quorvel-staged-'));
  file = join(folder, 'record');
});
afterEach(() => rmSync(folder, { recursive: true }));

const bytes = (text: string) => Buffer.from(text);
const text = () => readFileSync(file, 'utf8');
const staged = () => readdirSync(folder).filter((name) => name.endsWith('.tmp'));

test('a replacement is published once and can be taken back', () => {
  writeFileSync(file, 'old');
  // A wider mode than 0o600, so the check below shows that the replacement doesn't inherit it.
  chmodSync(file, 0o644);
  const change = prepareFileReplacement(file, bytes('new'));
  expect(change.matches()).toBe(false);
  // The second `publish` swaps nothing; it only answers whether the file still matches.
  expect([change.publish(), change.publish(), change.matches()]).toEqual([true, true, true]);
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(change.rollback()).toBe(true);
  expect(text()).toBe('old');
  expect(staged()).toEqual([]);
});

test('a file that was made goes away again', () => {
  // There is no file yet, so the earlier image is undefined and a rollback means removal.
  const change = prepareFileReplacement(file, bytes('new'));
  expect(change.publish() && change.rollback()).toBe(true);
  expect(existsSync(file)).toBe(false);
});

test("somebody else's content is neither replaced nor rolled back", () => {
  writeFileSync(file, 'old');
  const late = prepareFileReplacement(file, bytes('new'));
  writeFileSync(file, 'theirs');
  // Nothing was published, so `rollback` has only the staging file to discard and reports true.
  expect([late.publish(), late.publish(), late.rollback()]).toEqual([false, false, true]);
  const first = prepareFileReplacement(file, bytes('new'));
  first.publish();
  writeFileSync(file, 'theirs');
  // Here the change was published and then overwritten; taking it back would destroy the other
  // text, so `rollback` refuses.
  expect([first.matches(), first.rollback()]).toEqual([false, false]);
  expect(text()).toBe('theirs');
  expect(staged()).toEqual([]);
});

test('bytes that do not verify are never published', () => {
  expect(() => prepareFileReplacement(file, bytes('new'), { verify: () => false })).toThrow('staged-record-unverified');
  // An empty folder shows that the staging file went too, not just that the target is missing.
  expect(readdirSync(folder)).toEqual([]);
});

test('a change ends with its lease, but what was published before stays valid', () => {
  let current = true;
  let version = '1';
  // The bytes are fixed when this is called, while `current` and `version` read the variables
  // later, each time they are asked.
  const expected = () => ({ bytes: fileBytes(file), current: () => current, version: () => version });
  const published = prepareFileReplacement(file, bytes('one'), { expected: expected() });
  published.publish();
  const late = prepareFileReplacement(file, bytes('two'), { expected: expected() });
  current = false;
  // `publish` asks for the lease, but `matches` asks only for the version and the bytes, so the
  // earlier change still holds.
  expect([late.publish(), published.matches()]).toEqual([false, true]);
  expect(() => prepareFileReplacement(file, bytes('two'), { expected: expected() })).toThrow('staged-source-changed');
  // The version was remembered as "1" at publishing. Once it moves, the change no longer matches,
  // and its rollback leaves "one" in place.
  version = '2';
  expect([published.matches(), published.rollback()]).toEqual([false, false]);
  expect(text()).toBe('one');
});

test('a removal is taken back by restoring the file', () => {
  writeFileSync(file, 'old');
  const change = prepareFileRemoval(file);
  // Unlike a replacement, a second removal reports false, because the file no longer holds the
  // earlier bytes. The first stays published and can still be taken back.
  expect([change.publish(), change.publish()]).toEqual([true, false]);
  expect([change.matches(), change.rollback()]).toEqual([true, true]);
  expect(text()).toBe('old');
});

test('only the expected bytes are removed', () => {
  // An absent file gives false even when absence was expected: nothing was removed.
  expect(removeIfUnchanged(file, undefined)).toBe(false);
  writeFileSync(file, 'old');
  expect([removeIfUnchanged(file, bytes('other')), removeIfUnchanged(file, bytes('old'))]).toEqual([false, true]);
});

test('a link stays a link through a change and its rollback', () => {
  const real = join(folder, 'real');
  writeFileSync(real, 'old');
  symlinkSync(real, file);
  const state = () => [lstatSync(file).isSymbolicLink(), readFileSync(real, 'utf8')];
  const change = prepareFileReplacement(file, bytes('new'));
  expect([change.publish(), ...state()]).toEqual([true, true, 'new']);
  expect([change.rollback(), ...state()]).toEqual([true, true, 'old']);
  // The removal takes only the link, so `real` keeps its text, and the rollback makes the link
  // again from its remembered path.
  const removal = prepareFileRemoval(file);
  expect([removal.publish(), removal.rollback(), ...state()]).toEqual([true, true, true, 'old']);
});
