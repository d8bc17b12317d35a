/*
 * Checks that only a text still beginning with the sent one is cut, along with the line break
 * behind it.
 */
import { expect, test } from 'vitest';
import { withoutSent } from './without-sent.ts';

test.each([
  ['nothing typed since', 'buy milk', ''],
  ['a second text behind it', 'buy milk\nand bread', 'and bread'],
  ['changed in the middle', 'buy much milk', 'buy much milk'],
  ['emptied meanwhile', '', ''],
])('a field after "buy milk" was sent: %s', (_, now, left) => {
  expect(withoutSent(now, 'buy milk')).toBe(left);
});
