import { expect, test } from 'vitest';
import { parseSshSavedModels, withChangedModel, withoutModel, withSavedModel } from './library-text.ts';

const ROW = { id: 'a', provider: 'custom', model: 'one', base_url: 'https://Host.example/v1/', contextLength: 9 };
const UNREADABLE = [{ provider: 'custom', model: 'two', apiMode: 'of-a-later-engine' }, 7];
const FILE = JSON.stringify([ROW, ...UNREADABLE]);
const SAME = { provider: 'custom', model: 'one', baseUrl: 'https://host.example/v1' };

test('rows and fields that are not understood outlast every change', () => {
  expect(parseSshSavedModels(FILE)).toHaveLength(1);
  expect(JSON.parse(withSavedModel(FILE, { ...SAME, model: 'new' }).text ?? '').slice(0, 3)).toEqual([
    ROW,
    ...UNREADABLE,
  ]);
  expect(JSON.parse(withChangedModel(FILE, 'a', { name: 'A' }) ?? '')).toEqual([{ ...ROW, name: 'A' }, ...UNREADABLE]);
  expect(JSON.parse(withoutModel(FILE, 'a') ?? '')).toEqual(UNREADABLE);
});

test('an address that is taken away does not come back under its other name', () => {
  expect(parseSshSavedModels(withChangedModel(FILE, 'a', { baseUrl: '' }))).toMatchObject([{ baseUrl: '' }]);
});

test('a route is saved once, but with an API mode it is another', () => {
  expect(withSavedModel(FILE, SAME)).toEqual({ row: expect.objectContaining({ id: 'a' }) });
  expect(withSavedModel(FILE, { ...SAME, apiMode: 'chat_completions' }).text).toBeDefined();
});

test.each(['[{', '{}'])('the damaged file %s lists nothing and is never written over', (text) => {
  expect(parseSshSavedModels(text)).toEqual([]);
  expect(() => withSavedModel(text, SAME)).toThrow('models.json');
});
