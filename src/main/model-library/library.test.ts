/*
 * Checks how models.json is read, cleaned and written back, with real files in a temporary
 * directory. Reading is lenient and yields an empty list for what it can't use, while changing
 * must not lose anything: unreadable rows return to the file, a damaged file is kept, and one that
 * can't be opened makes the call throw.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import { changeModels, normalizeSavedModel, readModels, resolveLibraryModelEntry } from './library.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'quorvel-models-'));
  // The module is imported once but the directory is new for each test, so the library has to look
  // up its path at the time of the call.
  vi.stubEnv('OSTREL_HOME', home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const row = (fields: object) => ({ id: 'a', name: 'A', provider: 'openai', model: 'm', baseUrl: '', ...fields });

test('a route is listed once, by the name it got first', () => {
  // `b` equals `a` once its provider is trimmed and put in lower case; `c` differs by its empty
  // API mode. The text and the row with a number for a model are no saved models at all.
  const rows = [
    row({}),
    row({ id: 'b', provider: ' OpenAI ' }),
    row({ id: 'c', apiMode: '' }),
    'noise',
    row({ model: 5 }),
  ];
  writeFileSync(join(home, 'models.json'), JSON.stringify(rows));
  expect(readModels().map(({ id }) => id)).toEqual(['a', 'c']);
  expect(readModels({ preserveDuplicates: true }).map(({ id }) => id)).toEqual(['a', 'b', 'c']);
  // A byte order mark before the JSON must not make the library look damaged.
  writeFileSync(join(home, 'models.json'), `\uFEFF${JSON.stringify(rows)}`);
  expect(readModels()).toHaveLength(2);
  writeFileSync(join(home, 'models.json'), '[{');
  expect(readModels()).toEqual([]);
});

// An expected null means that the whole row is rejected, and an empty object that just the odd
// field is dropped. A wrong API mode costs the row, a wrong length only itself.
test.each<[string, object, object | null]>([
  ['a context length as text', { contextLength: '8192' }, { contextLength: 8192 }],
  ['a broken context length', { contextLength: -5 }, {}],
  ['an unknown API mode', { apiMode: 'telepathy' }, null],
  ['a blank API mode', { apiMode: '  ' }, null],
  ['no API mode', { apiMode: null }, {}],
  ['a field of a later version', { later: 1, linkedContextAccount: {} }, { later: 1 }],
  ['a blank relay endpoint', { managedEndpoint: ' ' }, {}],
  [
    'half an account',
    { contextWindowAccounts: [{ profile: 'p', provider: 'x', apiMode: '' }, { profile: 'p' }] },
    { contextWindowAccounts: [{ profile: 'p', provider: 'x', apiMode: '' }] },
  ],
])('a stored model with %s', (_, fields, expected) => {
  expect(normalizeSavedModel(row(fields))).toEqual(expected && row(expected));
});

test('rows that this version can not read go back as they were', () => {
  const [known, later] = [row({ contextLength: '8192' }), row({ id: 'later', apiMode: 'telepathy' })];
  writeFileSync(join(home, 'models.json'), JSON.stringify([later, known, 7]));
  // The callback sees the known row alone, so the other two can't be renamed by accident.
  changeModels((rows) => rows.map((model) => ({ ...model, name: 'B' })));
  const stored = JSON.parse(readFileSync(join(home, 'models.json'), 'utf8'));
  // The unreadable rows move behind the readable one and keep their own order. The length has
  // become a number on the way.
  expect(stored).toEqual([{ ...known, contextLength: 8192, name: 'B' }, later, 7]);
});

// One text is broken JSON, the other is valid but no list; both count as damaged.
test.each(['[{"id": "a"', '{"a": 1}'])('a damaged library stays beside the new one: %s', (damaged) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  writeFileSync(join(home, 'models.json'), damaged);
  const rows = [row({}) as SavedModel];
  changeModels(() => rows);
  expect(readModels()).toEqual(rows);
  // The warning's last argument is the path under which the old file was kept.
  expect(readFileSync(String(warn.mock.lastCall?.at(-1)), 'utf8')).toBe(damaged);
});

test('a library that can not be opened is never replaced', () => {
  mkdirSync(join(home, 'models.json'));
  expect(readModels()).toEqual([]);
  expect(() => changeModels(() => [])).toThrow();
  // The failed change must leave neither a new library nor a stray file behind.
  expect(readdirSync(home)).toEqual(['models.json']);
});

test('the saved model behind a route is the one at its endpoint, else the first', () => {
  const at = (id: string, baseUrl: string) => row({ id, baseUrl });
  writeFileSync(join(home, 'models.json'), JSON.stringify([at('a', 'https://a.example/v1'), at('b', '')]));
  const found = (baseUrl: string) => resolveLibraryModelEntry('openai', 'm', baseUrl)?.id;
  // The first address matches `a` despite its slash, the empty one matches `b`, and the unknown
  // one falls back to the first row.
  expect([found('https://a.example/v1/'), found(''), found('https://c.example')]).toEqual(['a', 'b', 'a']);
  // The provider is compared letter by letter here, unlike in the search for duplicates.
  expect(resolveLibraryModelEntry('OpenAI', 'm', '')).toBeUndefined();
});
