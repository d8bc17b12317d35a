/*
 * Passing true applies Windows path rules on every platform; a network host becomes part of the
 * path.
 */
import { expect, test } from 'vitest';
import { databaseUrl } from './store.ts';

test.each([
  ['\\\\server\\my home\\state.db', 'file:////server/my%20home/state.db?mode=ro'],
  ['C:\\Jörg #1\\a%20b?.db', 'file:///C:/J%C3%B6rg%20%231/a%2520b%3F.db?mode=ro'],
])('SQLite finds %s', (path, address) => {
  expect(databaseUrl(path, 'ro', true).href).toBe(address);
});
