import { expect, test } from 'vitest';
import {
  accountDirName,
  guestRootFor,
  isAccountsChild,
  normalizeAccountId,
  normalizeOrgId,
  orgDirName,
} from './identity.ts';

test('an account id that could leave its folder becomes a digest', () => {
  expect(accountDirName('42')).toBe('a42');
  expect(accountDirName('x'.repeat(64))).toBe(`a${'x'.repeat(64)}`);
  for (const id of ['../up', 'a.b', 'ü', 'x'.repeat(65)]) expect(accountDirName(id)).toMatch(/^h[0-9a-f]{24}$/);
  expect(orgDirName('7', '12')).toBe('a7-o12');
  expect(() => orgDirName(' 7', '12')).toThrow('org-root-identity-invalid');
  expect(() => orgDirName('7', '../12')).toThrow('org-root-identity-invalid');
});

test('ids are taken as any version stored them', () => {
  expect([42, ' 7 ', '  ', Number.NaN, null].map(normalizeAccountId)).toEqual(['42', '7', null, null, null]);
  expect(['1', '9'.repeat(19), '0', '01', '9'.repeat(20), 5].map(normalizeOrgId)).toEqual([
    '1',
    '9'.repeat(19),
    null,
    null,
    null,
    null,
  ]);
});

test('other data roots lie beside the install root, hidden if it is', () => {
  expect(guestRootFor('/home/u/.quorvel')).toBe('/home/u/.quorvel-accounts/guest');
  expect(guestRootFor('/data/engine')).toBe('/data/quorvel-accounts/guest');
  expect(isAccountsChild('/home/u/.quorvel-accounts/guest')).toBe(true);
  expect(isAccountsChild('/home/u/.quorvel')).toBe(false);
});
