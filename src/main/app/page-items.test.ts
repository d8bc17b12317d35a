/*
 * Calls the two page item handlers directly and plays a restart by calling `keepPageItemsIn`
 * again, which replaces the items in memory with those on disk.
 */
import { statSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { keepPageItemsIn, pageItemHandlers } from './page-items.ts';

const home = useTestHome();
const keep = pageItemHandlers['keep-page-item'] as (key: string, value: string | null) => void;
const kept = pageItemHandlers['kept-page-items'] as () => unknown;

test('the next start has what was kept, and knows what was removed; nobody else can read it', () => {
  keepPageItemsIn(home.path());
  expect(kept()).toEqual({});
  keep('order', 'open');
  keep('mark', 'a');
  keep('order', null);
  keepPageItemsIn(home.path());
  // A removed item stays as null, so the page can tell it from one that was never kept.
  expect(kept()).toEqual({ order: null, mark: 'a' });
  expect(statSync(home.path('page-items.json')).mode & 0o777).toBe(0o600);
});

test('a damaged file leaves the page its own copy, and is whole after the next change', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // JSON cut off in the middle: reading it fails, and the items start out empty.
  home.write('page-items.json', '{"order":');
  keepPageItemsIn(home.path());
  expect(kept()).toEqual({});
  keep('mark', 'a');
  keepPageItemsIn(home.path());
  expect(kept()).toEqual({ mark: 'a' });
});

test('after a failed write no old copy overrules the page’s own at the next start', () => {
  keepPageItemsIn(home.path());
  keep('order', 'open');
  // `JSON.stringify` throws on a BigInt, so nothing new is written; the handler then removes the
  // file with `open` in it and passes the error on.
  expect(() => keep('order', 1n as never)).toThrow('BigInt');
  keepPageItemsIn(home.path());
  expect(kept()).toEqual({});
});
