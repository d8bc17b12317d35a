import { expect, test } from 'vitest';
import { takeHistoryContentPage } from './pages.ts';

test.each<[string, number, number, string, boolean]>([
  ['abc🎈d', 0, 4, 'abc🎈', true],
  ['abc🎈d', 4, 4, 'd', false],
  ['abc🎈d', 50, 4, '', false],
  ['🎈🎈', 1, 1, '🎈', false],
  ['ab\ud800', 2, 1, '\ud800', false],
  ['\ud800\ud83c\udf88x', 1, 1, '\ud83c\udf88', true],
])('%o from %i, %i long', (text, offset, size, page, hasMore) => {
  expect(takeHistoryContentPage(text, offset, size)).toEqual({ text: page, offset, hasMore });
});
