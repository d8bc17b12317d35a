/*
 * Checks for several key variables whether findKeyField leads to the default's editor, to a saved
 * row or to the vendor cards.
 */
import { expect, test } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import type { RouteEditor } from '../providers/index.ts';
import { findKeyField } from './find-key-field.ts';

// The lan row names no variable, so LAN_API_KEY is derived from its provider. The groq row does
// match, but its provider isn't custom, hence the cards.
test.each([
  ['OPENAI_API_KEY', 'route-editor'],
  ['LAN_API_KEY', { id: 'lan' }],
  ['MY_KEY', { id: 'bound' }],
  ['GROQ_API_KEY', 'vendor-cards'],
])('the key %s is entered where it belongs', async (variable, place) => {
  const rows = [
    { id: 'groq', provider: 'groq', keyVariable: 'GROQ_API_KEY' },
    { id: 'lan', provider: 'custom:lan', baseUrl: 'https://lan.example/v1' },
    { id: 'bound', provider: 'custom:mine', baseUrl: '', keyVariable: 'MY_KEY' },
  ];
  stubApi({ listModels: () => rows });
  const editor = { load: async () => {}, keyVariable: () => 'OPENAI_API_KEY', state: { get: () => ({ active: {} }) } };
  const found = await findKeyField({ variable }, editor as unknown as RouteEditor);
  expect(found).toEqual(typeof place === 'string' ? place : expect.objectContaining(place));
});
