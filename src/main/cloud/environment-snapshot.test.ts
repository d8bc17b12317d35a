/*
 * Runs the two snapshot functions against profiles opened from a fixture and checks which keys,
 * endpoints and identity an engine process ends up with. Each test writes a model route, fills an
 * environment object that is changed in place, and mostly compares what a real child process then
 * sees. Exact comparison matters there, because a leftover relay variable is as wrong as a missing
 * one. The signed-in state lives outside the environment, in the relay's token, which some tests
 * set midway to compare before and after.
 */
import { spawnSync } from 'node:child_process';
import { afterEach, expect, test, vi } from 'vitest';
import { BUILD_SETTINGS } from '../../shared/build-settings.ts';
import { runtimeCredentialIdentityEquals } from './credential-identity.ts';
import { injectDashboardRuntimeSnapshot, injectManagedRuntimeSnapshot } from './environment-snapshot.ts';
import { openProfile, RELAY } from './profile.fixture.ts';
import { forgetRelayToken, setRelayToken } from './relay.ts';
import { RELAY_TOKEN_PLACEHOLDER } from './relay-token.ts';
import type { ManagedRouteOverride } from './route-proof.ts';

// The token outlives a test, so without this one sign-in would carry over, and a later test would
// find the real token where it expects the placeholder.
afterEach(forgetRelayToken);

/**
 * The library repeats the default's provider, model and address. With a relay in reach but no
 * provable route, injection gives no token, and for a stored session it throws.
 */
const managed = {
  model: { provider: 'glm', default: 'glm-5', base_url: RELAY },
  library: [{ provider: 'glm', model: 'glm-5', baseUrl: RELAY }],
};
const direct = { model: { provider: 'openai', default: 'gpt' } };

/**
 * One token fills the slots of both providers, whichever of them the route names, and the GLM slot
 * carries it under three names.
 */
function bundle(token: string) {
  return {
    DEEPSEEK_API_KEY: token,
    DEEPSEEK_BASE_URL: RELAY,
    GLM_API_KEY: token,
    ZAI_API_KEY: token,
    Z_AI_API_KEY: token,
    GLM_BASE_URL: RELAY,
    QUORVEL_MANAGED_CAPABILITY_SET_ID: 'quorvel-managed-deepseek-zai',
    QUORVEL_MANAGED_CAPABILITY_SET_VERSION: '1',
    QUORVEL_MANAGED_CAPABILITY_SLOTS: 'deepseek,zai',
    QUORVEL_MANAGED_ENDPOINT: RELAY,
  };
}

/** The environment as the child itself sees it, without what every engine process gets. */
function seenByChild(env: NodeJS.ProcessEnv): Record<string, string> {
  // Spawning drops variables whose value is undefined, so setting one to undefined counts as
  // removing it, which a look at the object itself would not show.
  const print = 'process.stdout.write(JSON.stringify(process.env))';
  const seen = JSON.parse(spawnSync(process.execPath, ['-e', print], { env }).stdout.toString());
  // Besides the prelude's names, this leaves out what macOS and Windows add to a child by
  // themselves. HF_ENDPOINT is not in the pattern, so it would show up in the exact comparisons if
  // it were set.
  const always = /^(QUORVEL_DESKTOP_STT|QUORVEL_SENSEVOICE|OSTREL_LOCAL_STT|HF_HUB|DASHSCOPE|__CF|SystemRoot)/;
  return Object.fromEntries(Object.entries<string>(seen).filter(([name]) => !always.test(name)));
}

test('a managed route gets the relay’s token in place of every key for its providers', () => {
  using _profile = openProfile({ ...managed, env: { QUORVEL_INSTALL_ID: ' machine-1 ' } });
  // OPENAI_API_KEY belongs to neither slot and has to survive, while GLM_API_KEY is overwritten.
  const before = { GLM_API_KEY: 'users-own', OPENAI_API_KEY: 'users-own' };
  const env = { ...before };
  const snapshot = injectManagedRuntimeSnapshot(env);
  expect(snapshot.givenRelayToken).toBe(RELAY_TOKEN_PLACEHOLDER);
  expect(seenByChild(env)).toEqual({
    ...bundle(RELAY_TOKEN_PLACEHOLDER),
    OPENAI_API_KEY: 'users-own',
    OSTREL_MACHINE_ID: 'machine-1',
  });

  // The second run reuses the environment that already holds the placeholder, so the new token
  // must replace it.
  setRelayToken('sk-customer');
  const signedIn = injectManagedRuntimeSnapshot(env);
  expect(env).toMatchObject(bundle('sk-customer'));
  // The identity is kept beside the process, so it must change with the token without containing
  // it.
  expect(JSON.stringify(signedIn.runtimeIdentity)).not.toContain('sk-customer');
  expect(runtimeCredentialIdentityEquals(signedIn.runtimeIdentity, snapshot.runtimeIdentity)).toBe(false);
  // An empty environment yields the same identity: what was in the variables before has no part in
  // it.
  expect(signedIn.runtimeIdentity).toEqual(injectManagedRuntimeSnapshot({}).runtimeIdentity);
});

test('a route of the user’s own keeps their keys and nothing of the relay', () => {
  using _profile = openProfile(direct);
  setRelayToken('sk-customer');
  // Leftovers are told by value, not by name: ZAI_API_KEY equals the relay's token and goes,
  // GLM_API_KEY differs and stays.
  const env = { ...bundle('sk-customer'), GLM_API_KEY: 'users-own', QUORVEL_ORG_RUNTIME_POLICY: 'fixed-payment-v1' };
  const { givenRelayToken, runtimeIdentity } = injectManagedRuntimeSnapshot(env);
  expect(givenRelayToken).toBeNull();
  expect(seenByChild(env)).toEqual({ GLM_API_KEY: 'users-own' });
  expect(runtimeIdentity).toMatchObject({ kind: 'direct', profile: 'default', provider: 'openai' });
});

test('a personal key never goes to the relay that the route still names', () => {
  using _profile = openProfile({
    model: { provider: 'deepseek', base_url: RELAY },
    env: { DEEPSEEK_API_KEY: 'users-own' },
  });
  // The public address is written first, then the key is shielded. The shield compares the saved
  // base_url, which is still the relay's, so the placeholder goes in although the variable already
  // points at the vendor.
  const env = { DEEPSEEK_API_KEY: 'users-own', DEEPSEEK_BASE_URL: RELAY };
  expect(injectManagedRuntimeSnapshot(env).givenRelayToken).toBeNull();
  expect(seenByChild(env)).toEqual({
    DEEPSEEK_API_KEY: RELAY_TOKEN_PLACEHOLDER,
    DEEPSEEK_BASE_URL: 'https://api.deepseek.com/v1',
  });
});

test('a managed default of another installation runs without any credential for its provider', () => {
  const model = {
    provider: 'deepseek',
    base_url: RELAY,
    desktop_managed_default_proof: `hmac-sha256:${'0'.repeat(64)}`,
  };
  using _profile = openProfile({ model });
  // A proof that doesn't hold ends the injection early. Just the slot of the route's provider is
  // emptied, so the GLM values stay at 'x', and no public address is filled in for DeepSeek.
  const env = { ...bundle('x'), DEEPSEEK_API_KEY: 'users-own' };
  injectManagedRuntimeSnapshot(env);
  expect(seenByChild(env)).toEqual({
    DEEPSEEK_API_KEY: RELAY_TOKEN_PLACEHOLDER,
    GLM_API_KEY: 'x',
    ZAI_API_KEY: 'x',
    Z_AI_API_KEY: 'x',
    GLM_BASE_URL: RELAY,
  });
});

test('a stored managed session never starts on other credentials', () => {
  // An override with these slot and set fields stands for a session saved as managed. Falling back
  // to a direct route would continue it on the user's own key, so injection throws instead.
  const stored: ManagedRouteOverride = {
    provider: 'glm',
    model: 'glm-5',
    baseUrl: '',
    routeKind: 'managed',
    credentialSlot: 'zai',
    capabilitySetId: 'quorvel-managed-deepseek-zai',
    capabilitySetVersion: 1,
  };
  // The relay is available here, but the library has no entry to prove the route. In the offline
  // profile below there is no relay at all, hence the other message.
  using _unproven = openProfile();
  expect(() => injectManagedRuntimeSnapshot({}, undefined, stored)).toThrow(
    'managed-session-route-library-proof-unavailable',
  );
  using _offline = openProfile({ distribution: 'offline' });
  expect(() => injectManagedRuntimeSnapshot({}, undefined, stored)).toThrow('managed-session-runtime-unavailable');
});

test('a dashboard can serve managed sessions as soon as somebody is signed in', () => {
  using _profile = openProfile(direct);
  // Each start gets a fresh object, since injection writes into the one it is given.
  const start = (token: string) =>
    injectDashboardRuntimeSnapshot({ OPENAI_API_KEY: 'users-own', OSTREL_DASHBOARD_SESSION_TOKEN: token });
  const signedOut = start('a');
  expect(signedOut.runtimeIdentity).toMatchObject({ kind: 'direct', provider: '', endpoint: '' });
  // The dashboard's session token differs between the two starts, 'a' and 'b', and must not make
  // the identities differ, or each start would look like a change of credentials.
  expect(runtimeCredentialIdentityEquals(signedOut.runtimeIdentity, start('b').runtimeIdentity)).toBe(true);

  // The route is still openai, which has no slot of its own, so the bundle can be added without
  // displacing a key that the route reads.
  setRelayToken('sk-customer');
  expect(start('a')).toMatchObject({ givenRelayToken: 'sk-customer', runtimeIdentity: { kind: 'quorvel-managed' } });
});

test.each([
  [{ provider: 'deepseek', default: 'deepseek-v4-pro', base_url: 'https://api.deepseek.com/v1' }],
  [{ provider: 'zai', default: 'glm-5' }],
])('a dashboard for the vendor’s own %j keeps the user’s key, and has no token to send there', (model) => {
  using _profile = openProfile({ model });
  setRelayToken('sk-customer');
  const own = { DEEPSEEK_API_KEY: 'users-own', GLM_API_KEY: 'users-own' };
  // The copy keeps the expected values apart from the object that injection changes.
  const env = { ...own };
  injectDashboardRuntimeSnapshot(env);
  expect(seenByChild(env)).toEqual(own);
});

test('an offline build adds nothing to the user’s own keys, and says nothing of them', () => {
  // The spies are set before the profile opens, so that output from opening it counts, too.
  const lines = ['info', 'warn', 'error', 'log'].map((level) => vi.spyOn(console, level as 'log'));
  using _profile = openProfile({ distribution: 'offline' });
  const env = { DEEPSEEK_API_KEY: 'users-own' };
  expect(injectDashboardRuntimeSnapshot(env).givenRelayToken).toBeNull();
  expect(seenByChild(env)).toEqual({ DEEPSEEK_API_KEY: 'users-own' });
  for (const line of lines) expect(line).not.toHaveBeenCalled();
  vi.restoreAllMocks();
});

test("an engine gets the maker's key and download mirror where the user has none", () => {
  using _profile = openProfile(direct);
  using _key = vi.spyOn(BUILD_SETTINGS, 'dashscopeKey', 'get').mockReturnValue('makers');
  using _mirror = vi.spyOn(BUILD_SETTINGS, 'modelDownloads', 'get').mockReturnValue('https://models.example');
  const [env, own] = [{}, { DASHSCOPE_API_KEY: 'users-own', HF_ENDPOINT: 'https://own.example' }];
  injectManagedRuntimeSnapshot(env);
  injectManagedRuntimeSnapshot(own);
  // These names are filtered out of the child's view or set by the prelude, so the objects are
  // checked directly, and loosely, as other variables are set as well.
  expect(env).toMatchObject({ DASHSCOPE_API_KEY: 'makers', HF_ENDPOINT: 'https://models.example' });
  expect(own).toMatchObject({ DASHSCOPE_API_KEY: 'users-own', HF_ENDPOINT: 'https://own.example' });
});
