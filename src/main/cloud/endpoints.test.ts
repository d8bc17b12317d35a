/*
 * Checks which addresses are accepted for the relay, when a profile has any, and how missing ones
 * are filled in.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readEnv } from '../engine-files/index.ts';
import { rawRelayEnv, seedRelayEndpoints, strictHttpsEndpoint } from './endpoints.ts';
import { openProfile, RELAY } from './profile.fixture.ts';

test.each<[unknown, string | null]>([
  [' HTTPS://Relay.Example./v1/ ', 'https://relay.example/v1'],
  ['https://relay.example', 'https://relay.example'],
  ['http://relay.example/v1', null],
  ['https://relay.example:443/v1', null],
  ['https://relay.example:8443', null],
  ['https://user@relay.example', null],
  ['https://relay.example/v1?key=1', null],
  ['https://relay.example/#a', null],
  ['https:///v1', null],
  ['', null],
  [undefined, null],
])('only a plain https address may carry the relay’s token: %s', (address, expected) => {
  expect(strictHttpsEndpoint(address)).toBe(expected);
});

test('the addresses belong to a build with cloud', () => {
  using _online = openProfile();
  expect(rawRelayEnv()).toEqual({ identityUrl: 'http://127.0.0.1:9', newApiBaseUrl: RELAY });
  // One blank address is enough to lose both. The profiles opened here close in reverse order when
  // the test ends.
  using _blank = openProfile({ env: { QUORVEL_IDENTITY_URL: '' } });
  expect(rawRelayEnv()).toBeNull();
  using _offline = openProfile({ distribution: 'offline' });
  expect(rawRelayEnv()).toBeNull();
});

test('a new profile gets the addresses it lacks, and keeps the user’s', () => {
  using profile = openProfile({ env: { QUORVEL_IDENTITY_URL: 'https://mine.example', QUORVEL_NEWAPI_BASE_URL: '' } });
  // A blank value counts as lacking, so the relay's address is replaced by the default while the
  // user's identity address stays.
  seedRelayEndpoints(readEnv());
  const text = readFileSync(join(profile.home, '.env'), 'utf8');
  expect(text).toContain('QUORVEL_IDENTITY_URL=https://mine.example\n');
  expect(text).toMatch(/^QUORVEL_NEWAPI_BASE_URL=https:\/\/.+\/quorvel\/newapi\/v1$/m);
});
