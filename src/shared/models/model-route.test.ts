/*
 * Pins how routes are compared: each part is normalised first, then matched exactly, so spelling
 * differences vanish while real differences stay.
 */
import { expect, test } from 'vitest';
import {
  modelRouteIdentityMatches,
  normalizeLibraryApiModeField,
  normalizeModelBaseUrl,
  normalizeOptionalModelApiMode,
} from './model-route.ts';

// The URL parser drops port 443 for https, and credentials never enter the result. Trailing
// slashes go from the path only: the one in `?x=1/` belongs to the query and stays.
test.each([
  ['HTTPS://User:pw@API.Example.com.:443/v1//', 'https://api.example.com/v1'],
  ['http://a.example:80/', 'http://a.example'],
  ['http://a.example:8080/?x=1/', 'http://a.example:8080?x=1/'],
  [' Not a URL// ', 'Not a URL'],
  [null, ''],
])('an endpoint as it is compared: %s', (url, expected) => {
  expect(normalizeModelBaseUrl(url)).toBe(expected);
});

test('an API mode that is absent, empty or named: three different things', () => {
  expect(normalizeOptionalModelApiMode(null)).toBeUndefined();
  expect(normalizeOptionalModelApiMode('')).toBe('');
  expect(normalizeOptionalModelApiMode(' chat_completions ')).toBe('chat_completions');
  // Blanks alone are refused before trimming, or they would pass as the empty text, which has a
  // meaning of its own.
  expect(() => normalizeOptionalModelApiMode(' ')).toThrow('invalid-model-api-mode:whitespace');
  expect(() => normalizeOptionalModelApiMode('Chat_Completions')).toThrow('invalid-model-api-mode:Chat_Completions');
  expect(normalizeLibraryApiModeField(undefined)).toEqual({ present: false });
  expect(normalizeLibraryApiModeField('')).toEqual({ present: true, value: '' });
  expect(() => normalizeLibraryApiModeField(1)).toThrow('invalid-library-api-mode-type:number');
});

test('two routes are the same when all four parts agree', () => {
  const route = { provider: 'OpenAI ', model: 'm', baseUrl: 'https://a.example/' };
  // An absent mode and an empty one both become the empty text here, unlike in the test above.
  expect(modelRouteIdentityMatches(route, { ...route, provider: 'openai', apiMode: '' })).toBe(true);
  expect(modelRouteIdentityMatches(route, { ...route, model: 'M' })).toBe(false);
  expect(modelRouteIdentityMatches(route, { ...route, apiMode: 'chat_completions' })).toBe(false);
});
