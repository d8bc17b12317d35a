/*
 * Compares two direct identities that differ in one environment variable, to pin down which
 * changes count as another process.
 */
import { expect, test } from 'vitest';
import { directRuntimeIdentity, runtimeCredentialIdentityEquals } from './credential-identity.ts';
import { openProfile } from './profile.fixture.ts';

test.each<[string, NodeJS.ProcessEnv, same: boolean]>([
  ['another search path', { PATH: '/other' }, true],
  ['another dashboard token', { OSTREL_DASHBOARD_SESSION_TOKEN: 'b' }, true],
  ['a name in small letters', { my_api_key: 'x' }, true],
  ['another key', { DEEPSEEK_API_KEY: 'b' }, false],
  ['another endpoint', { HF_ENDPOINT: 'https://mirror.example' }, false],
  ['an endpoint less', { GLM_BASE_URL: undefined }, false],
])('a process has to be started anew, or not, for %s', (_, change, same) => {
  using _profile = openProfile();
  const env = { DEEPSEEK_API_KEY: 'a', GLM_BASE_URL: 'https://glm.example', OSTREL_DASHBOARD_SESSION_TOKEN: 'a' };
  // Spread last, the change wins over the old value; spread first, it also puts its name in front.
  // An undefined value stays as a key, and has to be dropped before the comparison.
  const [before, after] = [directRuntimeIdentity(env), directRuntimeIdentity({ ...change, ...env, ...change })];
  expect(runtimeCredentialIdentityEquals(before, after)).toBe(same);
  // Two absent identities are unequal, so an unknown one never passes for unchanged.
  expect(runtimeCredentialIdentityEquals(undefined, undefined)).toBe(false);
});
