/*
 * Checks how saved rows are matched to a route and when their answers clash, on rows in memory and
 * without the model library.
 */
import { expect, test } from 'vitest';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import { modelVisionCapabilityFromRecords } from './vision.ts';

/**
 * Spelled differently from the route below on purpose: 'zai' for 'GLM', a closing slash, and a
 * host in small letters. A match therefore depends on normalizing, while the model's name must be
 * exact.
 */
const row = (fields: object = {}) =>
  ({ provider: 'zai', model: 'm', baseUrl: 'https://a.example/', supportsVision: true, ...fields }) as SavedModel;
const route = { provider: 'GLM', model: 'm', baseUrl: 'https://A.example' };

// The third column is spread over the route. The model saved twice gives true because an empty and
// a missing mode count as one, and a row without an answer adds none.
test.each<[name: string, rows: SavedModel[], asked: object, expected: boolean | undefined]>([
  ['the one row of the route', [row({ supportsVision: false })], {}, false],
  ['a row that says nothing', [row({ supportsVision: undefined })], {}, undefined],
  ['a model in other letters', [row()], { model: 'M' }, undefined],
  ['an API mode that the row leaves open', [row({ apiMode: '' })], { apiMode: 'codex_responses' }, true],
  [
    'the row of the API mode',
    [row({ apiMode: 'anthropic_messages' }), row({ apiMode: 'chat_completions' })],
    { apiMode: 'chat_completions' },
    true,
  ],
  ['a model that was saved twice', [row({ apiMode: '' }), row({ supportsVision: undefined })], {}, true],
  ['the relay behind a shipped row', [row({ baseUrl: '', managedEndpoint: 'https://a.example' })], {}, true],
  [
    'the same by its empty address',
    [row({ baseUrl: '', managedEndpoint: 'https://a.example' })],
    { baseUrl: '' },
    true,
  ],
  ['another address', [row({ managedEndpoint: 'https://b.example' })], { baseUrl: '' }, undefined],
])('%s', (_, rows, asked, expected) => {
  expect(modelVisionCapabilityFromRecords(rows, { ...route, ...asked })).toBe(expected);
});

// The route names no mode, so both rows match. Two modes throw even though both rows say true.
test.each([
  ['two API modes', [row({ apiMode: 'anthropic_messages' }), row({ apiMode: 'chat_completions' })]],
  ['two answers', [row({ apiMode: '' }), row({ supportsVision: false })]],
])('rows with %s give none', (_, rows) => {
  expect(() => modelVisionCapabilityFromRecords(rows, route)).toThrow('vision-capability-ambiguous');
});
