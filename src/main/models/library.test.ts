/*
 * Tests how the stored model library is read: which rows count as the same route, and what
 * normalizing keeps, repairs or rejects. Each test has a fresh folder as OSTREL_HOME, so
 * models.json holds just what the test wrote.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { normalizeSavedModel, readModels } from './library.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'quorvel-models-'));
  vi.stubEnv('OSTREL_HOME', home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

/**
 * A complete, valid row; the given fields come last and replace its defaults.
 */
const row = (fields: object) => ({ id: 'a', name: 'A', provider: 'openai', model: 'm', baseUrl: '', ...fields });

test('a route is listed once, by the name it got first', () => {
  // Rows a and b are one route, since the provider is trimmed and lowercased. Row c stays because
  // an empty API mode differs from an absent one. The text and the row with a numeric model are
  // dropped even when duplicates are kept.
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
  writeFileSync(join(home, 'models.json'), '[{');
  expect(readModels()).toEqual([]);
});

// The last column lists what is expected beyond the default row: {} means that the field was
// dropped and the row kept, null that the whole row was rejected.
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
