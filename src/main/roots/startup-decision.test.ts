import { describe, expect, test } from 'vitest';
import type { Presence } from './files.ts';
import type { RootOwner, RootOwnerRecord } from './owner-file.ts';
import type { RootPointerRecord } from './pointer-file.ts';
import type { RootDecision } from './root-context.ts';
import { type InstallRootInputs, resolveLegacyRoot, resolveStartupRoot } from './startup-decision.ts';

describe('the install root', () => {
  const all = { pointerLegacyRoot: '/pointer', override: '/override', defaultHome: '/default' };
  const none = { pointerLegacyRoot: undefined, override: '', defaultHome: '/default' };
  test.each<[string, Partial<InstallRootInputs>, Partial<InstallRootInputs>, string]>([
    [
      'the marker of an earlier launch',
      { bootMarker: ' /marker ', ostrelHome: '/u/.quorvel-accounts/guest' },
      all,
      '/marker',
    ],
    ['an empty marker: the chosen home', { bootMarker: '', ostrelHome: '/given' }, all, '/override'],
    ['an empty marker, nothing chosen', { bootMarker: '', ostrelHome: '/given' }, { ...all, override: '' }, '/pointer'],
    ['a home from outside', { ostrelHome: ' /given ' }, all, '/given'],
    ["an account's root from outside", { ostrelHome: '/u/quorvel-accounts/a7' }, all, '/pointer'],
    ["an account's root, no pointer", { ostrelHome: '/u/quorvel-accounts/a7' }, none, '/default'],
    ['no home from outside', {}, all, '/override'],
    ['nothing at all', { ostrelHome: ' ' }, none, '/default'],
  ])('%s', (_, environment, files, expected) => {
    const inputs = { bootMarker: undefined, ostrelHome: undefined, ...none, ...files, ...environment };
    expect(resolveLegacyRoot(inputs)).toBe(expected);
  });
});

const INSTALL = '/u/.quorvel';
const GUEST = '/u/.quorvel-accounts/guest';
const A7 = '/u/.quorvel-accounts/a7';
const account = (accountId: string): RootOwnerRecord => {
  return { v: 1, kind: 'account', accountId, claimedAt: '', claimedBy: 'session' };
};
const org = (accountId: string, orgId: string): RootOwnerRecord => ({
  v: 2,
  kind: 'org',
  accountId,
  orgId,
  claimedAt: '',
});
const guest: RootOwnerRecord = { v: 1, kind: 'guest', claimedAt: '' };
const toA7: RootPointerRecord = { v: 1, kind: 'account', accountId: '7', root: A7 };
const toOrg: RootPointerRecord = { v: 2, kind: 'org', accountId: '7', orgId: '3', root: A7 };
const toGuest: RootPointerRecord = { v: 1, kind: 'guest', root: GUEST };

interface Disk {
  pointer?: RootPointerRecord;
  owners?: Record<string, RootOwner>;
  sessions?: Record<string, Presence>;
  missing?: string[];
  unasked?: string[];
}

describe('the root of this launch', () => {
  test.each<[string, Disk, Partial<RootDecision>]>([
    ['a fresh machine', {}, { root: INSTALL, kind: 'legacy', reason: 'unowned' }],
    [
      'a guest pointer',
      { pointer: toGuest, owners: { [GUEST]: guest } },
      { root: GUEST, kind: 'guest', reason: 'guest-pointer' },
    ],
    [
      'a signed-in account',
      { pointer: toA7, owners: { [A7]: account('7') }, sessions: { [A7]: true } },
      { root: A7, kind: 'account', accountId: '7', reason: 'pointer' },
    ],
    [
      'a signed-in organisation',
      { pointer: toOrg, owners: { [A7]: org('7', '3') }, sessions: { [A7]: true } },
      { root: A7, kind: 'org', accountId: '7', orgId: '3', reason: 'pointer' },
    ],
    [
      'the install root is an account’s own',
      { owners: { [INSTALL]: account('7') }, sessions: { [INSTALL]: true } },
      { root: INSTALL, kind: 'account', accountId: '7', reason: 'legacy-owned' },
    ],
    [
      'an account that signed out',
      { pointer: toA7, owners: { [A7]: account('7') } },
      { root: GUEST, kind: 'guest', reason: 'owner-logged-out', ensureGuest: true },
    ],
    [
      'a corrupt owner',
      { owners: { [INSTALL]: 'corrupt' } },
      { root: GUEST, reason: 'owner-corrupt', ensureGuest: true },
    ],
    ...(
      [
        ['a root of another account', toA7, { [A7]: account('8') }],
        ['a root of another organisation', toOrg, { [A7]: org('7', '4') }],
        ['an account pointer to an organisation', toA7, { [A7]: org('7', '3') }],
        ['a root without owner', toA7, {}],
        ['a root with a corrupt owner', toA7, { [A7]: 'corrupt' }],
      ] as const
    ).map(([name, pointer, owners]): [string, Disk, Partial<RootDecision>] => [
      `the pointer names ${name}`,
      { pointer, owners, sessions: { [A7]: true } },
      { root: INSTALL, reason: 'unowned', dropPointer: true },
    ]),
    ['the pointer names a missing root', { pointer: toA7, missing: [A7] }, { root: INSTALL, dropPointer: true }],
    ['nobody knows if the root is there', { pointer: toA7, unasked: [A7] }, { root: A7, reason: 'identity-unknown' }],
    [
      'the owner can’t be read',
      { pointer: toA7, owners: { [A7]: 'unknown' } },
      { root: A7, kind: 'legacy', reason: 'identity-unknown' },
    ],
    [
      'a dropped pointer stays when the install root can’t be decided either',
      { pointer: toA7, owners: { [A7]: account('8'), [INSTALL]: 'unknown' } },
      { root: INSTALL, reason: 'identity-unknown', dropPointer: false },
    ],
    [
      'nobody knows if the account is signed in',
      { pointer: toA7, owners: { [A7]: account('7') }, sessions: { [A7]: null } },
      { root: A7, kind: 'legacy', reason: 'identity-unknown', ensureGuest: false },
    ],
  ])('%s', (_, { pointer = null, owners = {}, sessions = {}, missing = [], unasked = [] }, expected) => {
    const inputs = {
      installRoot: INSTALL,
      pointer,
      disabled: false,
      exists: (path: string) => (unasked.includes(path) ? null : !missing.includes(path)),
      readOwner: (root: string) => owners[root] ?? null,
      hasSessionFile: (root: string) => (root in sessions ? (sessions[root] as Presence) : false),
    };
    expect(resolveStartupRoot(inputs)).toMatchObject({ ensureGuest: false, dropPointer: false, ...expected });
    expect(resolveStartupRoot({ ...inputs, disabled: true })).toMatchObject({ root: INSTALL, reason: 'disabled' });
  });
});
