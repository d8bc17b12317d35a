/*
 * Checks the parsers of the pid record and the sidecar, the compare-and-swap changes and the lock
 * beneath them. The parsers get plain text; the swap and lock tests work on files in a test home
 * and list the folder afterwards, so a lock left behind fails them.
 */
import { existsSync, readdirSync, utimesSync } from 'node:fs';
import { expect, test } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { underGatewayCasLock } from './lock.ts';
import { type GatewayOwnerSidecar, parseGatewayOwnerSidecar } from './owner-sidecar.ts';
import { gatewayRecordProfileMatches, parseGatewayPidText } from './pid-record.ts';
import { removeGatewayOwnerCas, removeGatewayPidCas, writeGatewayOwnerCas } from './swap.ts';

const home = useTestHome();
const sidecar: GatewayOwnerSidecar = {
  version: 1,
  ownerInstanceId: 'run',
  desktopPid: 1,
  desktopStartTime: 2,
  gatewayPid: 3,
  gatewayStartTime: 4,
  profile: 'default',
  ostrelHome: '/home',
  port: 8642,
};

// Text without a leading brace goes through Number: "abc" gives NaN and a blank gives 0, neither a
// positive whole number. A quoted pid stays a string and isn't converted.
test.each(['0', '-1', 'abc', ' ', '{', '{"pid":"812"}'])('"%s" names no process', (text) => {
  expect(parseGatewayPidText('', text)).toBeUndefined();
});

// Without a profile option the gateway is the default one, but an option that lacks its value
// names an empty profile, which doesn't match even "default".
test.each([
  ['--profile Work gateway', 'work', true],
  ['-p=dev /x/gateway/run.py', 'dev', true],
  ['gateway', 'default', true],
  ['gateway', 'work', false],
  ['gateway --profile', 'default', false],
  ['gateways', 'default', false],
])('"%s" is the gateway of %s: %s', (line, profile, matches) => {
  expect(gatewayRecordProfileMatches({ argv: line.split(' ') }, profile)).toBe(matches);
});

test('a sidecar of the second version needs a managed identity', () => {
  const read = (runtimeIdentity?: object) =>
    parseGatewayOwnerSidecar(JSON.stringify({ ...sidecar, version: 2, runtimeIdentity }));
  const texts = {
    profile: '',
    endpointDigest: '',
    accountFingerprint: '',
    injectedEnvFingerprint: '',
    capabilitySetId: '',
  };
  const managed = { kind: 'quorvel-managed', ...texts, capabilitySetVersion: 1, slots: [] };
  expect(read(managed)).toBeDefined();
  // No identity, an unknown slot and another kind each read as undefined.
  expect([read(), read({ ...managed, slots: ['other'] }), read({ kind: 'direct' })].filter(Boolean)).toEqual([]);
});

test('a record changes only while it holds the very text that was read', () => {
  const path = home.path('owner');
  expect(writeGatewayOwnerCas(path, sidecar, undefined)).toBe('written');
  const raw = home.read('owner');
  // No observed text means that the file must not exist yet, and now it does.
  expect(writeGatewayOwnerCas(path, sidecar, undefined)).toBe('race');
  // The written text ends with a line break, so the trimmed copy differs.
  expect(writeGatewayOwnerCas(path, sidecar, raw.trim())).toBe('race');
  expect(writeGatewayOwnerCas(path, { ...sidecar, port: 1 }, raw)).toBe('written');
  expect(removeGatewayOwnerCas(path, raw)).toBe(false);

  home.write('pid', '812\n');
  expect(removeGatewayPidCas({ path: home.path('pid'), pid: 811, raw: '811' })).toBe(false);
  // Pid records are compared trimmed, unlike sidecars.
  expect(removeGatewayPidCas({ path: home.path('pid'), pid: 812, raw: '812' })).toBe(true);
  expect(readdirSync(home.path())).toEqual(['owner']);
});

test('a fresh lock refuses, an old one is set aside, and somebody else’s is not released', () => {
  const lock = home.path('lock');
  home.write('lock', 'theirs');
  expect(underGatewayCasLock(lock, () => true)).toBe(false);
  // 31 seconds is just past the 30 after which a lock counts as left behind; utimesSync takes
  // seconds.
  utimesSync(lock, 0, (Date.now() - 31_000) / 1000);
  expect(underGatewayCasLock(lock, (stillHeld) => stillHeld())).toBe(true);
  expect(readdirSync(home.path())).toEqual([]);

  const overtaken = underGatewayCasLock(lock, (stillHeld) => {
    home.write('lock', 'theirs');
    return stillHeld();
  });
  expect([overtaken, existsSync(lock)]).toEqual([false, true]);
});
