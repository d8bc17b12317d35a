/*
 * Checks two separate questions: whether a route leads to the relay, and whether the relay's token
 * belongs on it although the user may have a key. The table runs both over the same profile files
 * and session overrides. The proofs come after it, since they let a route stay on the relay in
 * spite of a personal key: a proof is looked up in the library, stored with the default model, and
 * compared again when the route is judged.
 */
import { describe, expect, test } from 'vitest';
import { MANAGED_CAPABILITY_SET } from '../../shared/models/managed-route.ts';
import { canonicalProviderBaseUrl } from '../../shared/models/providers.ts';
import { createProfile } from '../profiles/index.ts';
import { openProfile, type ProfileFiles, RELAY } from './profile.fixture.ts';
import {
  computeRouteIsManagedRelay,
  managedRelayEnv,
  modelRouteUsesManagedRelay,
  profileUsesManagedRelay,
  routeIsManagedRelayElseFalse,
} from './route-decision.ts';
import {
  hasValidManagedDefaultSelection,
  type ManagedRouteOverride,
  managedDefaultSelectionProof,
  managedRouteProof,
} from './route-proof.ts';

/**
 * The same kind of key can also lie among the credentials, as `manual` does below; there its
 * base_url decides whether it counts for DeepSeek.
 */
const PERSONAL = { env: { DEEPSEEK_API_KEY: 'sk-mine' } };
const glmRow = { provider: 'glm', model: 'glm-5', baseUrl: RELAY };
/**
 * With no address of its own, this session is judged by its slot and capability set. They must
 * match the current set, so version 0 in the table is refused.
 */
const stored: ManagedRouteOverride = {
  provider: 'glm',
  model: 'glm-5',
  baseUrl: '',
  routeKind: 'managed',
  credentialSlot: 'zai',
  capabilitySetId: MANAGED_CAPABILITY_SET.id,
  capabilitySetVersion: MANAGED_CAPABILITY_SET.version,
};
const manual = { source: 'manual', auth_type: 'api_key', access_token: 'sk-mine' };

// `managed` says where the route leads, `applies` whether the relay's token goes with it; the
// second can't be true without the first. A fresh configuration has no endpoint and counts as
// DeepSeek, so it is managed, and a personal key turns only `applies` to false. GLM at the relay
// keeps both, because that key concerns DeepSeek routes only. A GLM session without an address
// needs a proof, and two equal library rows prove nothing.
test.each<[string, ProfileFiles, ManagedRouteOverride | undefined, managed: boolean, applies: boolean]>([
  ['a fresh configuration', {}, undefined, true, true],
  ['a fresh configuration, personal key', PERSONAL, undefined, true, false],
  [
    'a key added by hand',
    { credentials: [{ ...manual, base_url: `${canonicalProviderBaseUrl('deepseek')}/` }] },
    undefined,
    true,
    false,
  ],
  [
    'a key for another endpoint',
    { credentials: [{ ...manual, base_url: 'https://x.example' }] },
    undefined,
    true,
    true,
  ],
  ['DeepSeek at the relay', { model: { provider: 'deepseek', base_url: `${RELAY}//` } }, undefined, true, true],
  [
    'DeepSeek at the relay, personal key',
    { ...PERSONAL, model: { provider: 'deepseek', base_url: RELAY } },
    undefined,
    true,
    false,
  ],
  [
    'DeepSeek at its own endpoint',
    { model: { provider: 'deepseek', base_url: 'https://api.deepseek.com/v1' } },
    undefined,
    false,
    false,
  ],
  [
    'GLM at the relay, personal key',
    { ...PERSONAL, model: { provider: 'Z.AI', base_url: RELAY } },
    undefined,
    true,
    true,
  ],
  ['GLM without endpoint', { model: { provider: 'glm' } }, undefined, false, false],
  ['another provider at the relay', { model: { provider: 'openai', base_url: RELAY } }, undefined, false, false],
  [
    'a session that the library proves',
    { library: [glmRow] },
    { provider: 'zai', model: 'glm-5', baseUrl: '' },
    true,
    true,
  ],
  [
    'a session that the library proves twice',
    { library: [glmRow, glmRow] },
    { provider: 'zai', model: 'glm-5', baseUrl: '' },
    false,
    false,
  ],
  ['a stored managed session', {}, stored, true, true],
  ['a stored managed session, personal key', PERSONAL, stored, true, false],
  ['a stored session of an older set', {}, { ...stored, capabilitySetVersion: 0 }, false, false],
  ['a route that can’t be read', { model: { api_mode: 'telepathy' } }, undefined, true, true],
])('%s', (_, files, override, managed, applies) => {
  using _profile = openProfile(files);
  expect(modelRouteUsesManagedRelay(undefined, override)).toBe(managed);
  expect(profileUsesManagedRelay(undefined, override)).toBe(applies);
  // managedRelayEnv also needs the relay to be switched on; with the flag on, it has to agree with
  // `applies`.
  expect(managedRelayEnv(undefined, override) !== null).toBe(applies);
});

test('a route that can’t be read gets the relay’s token, and is billed to nobody', () => {
  using _profile = openProfile({ model: { api_mode: 'telepathy' } });
  // The three readings of one broken route differ on purpose: this one throws, the billing one
  // says false, and the table's last row shows the token one saying true.
  expect(() => computeRouteIsManagedRelay()).toThrow('invalid-model-api-mode:telepathy');
  expect(routeIsManagedRelayElseFalse()).toBe(false);
});

describe('proofs', () => {
  const shipped = { provider: 'deepseek', model: 'chat', managedEndpoint: RELAY };

  // A proof needs exactly one row that fits in provider, model and endpoint. Names are
  // case-sensitive, an open provider isn't filled in, and even an explicit port 443 spoils the
  // address. A second row for the same model makes the choice ambiguous, although it differs by an
  // empty apiMode.
  test.each<[string, ProfileFiles['library'], boolean]>([
    ['a shipped model', [shipped], true],
    ['a shipped model of the other family', [{ ...shipped, provider: 'glm' }], false],
    ['a provider left open', [{ ...shipped, provider: 'auto' }], false],
    ['another model', [{ ...shipped, model: 'Chat' }], false],
    ['an endpoint with a port', [{ ...shipped, baseUrl: 'https://relay.quorvel.example:443/v1' }], false],
    ['the same model twice', [shipped, { ...shipped, apiMode: '' }], false],
  ])('%s', (_, library, proven) => {
    using _profile = openProfile({ library, model: { provider: 'deepseek', default: 'chat' } });
    // No override is passed, so the proof is sought for the saved default, 'chat'.
    expect(managedRouteProof(undefined, undefined, RELAY) !== null).toBe(proven);
  });

  test('a managed default stands on the relay although the user has a key, until the library changes', async () => {
    // `files` holds this very object, so the proof added to it below is there when the profile is
    // opened again.
    const model: Record<string, string> = { provider: 'deepseek', default: 'chat', base_url: RELAY };
    const files = { ...PERSONAL, library: [shipped], model };
    // The block puts the first profile away before the next is opened. It is needed only to work
    // out the proof, which depends on the library row.
    {
      using _profile = openProfile(files);
      const proof = managedRouteProof(undefined, undefined, RELAY);
      if (!proof) throw new Error('not proven');
      model.desktop_managed_default_proof = managedDefaultSelectionProof(proof);
    }
    // The personal key is still in the files; without the stored proof it would take this DeepSeek
    // route off the relay.
    using _chosen = openProfile(files);
    expect(hasValidManagedDefaultSelection()).toBe(true);
    expect(profileUsesManagedRelay()).toBe(true);
    // The proof isn't tied to the profile's name: it still holds in a new profile made from
    // 'default'.
    expect((await createProfile('twin', 'default')).success && hasValidManagedDefaultSelection('twin')).toBe(true);
    // Provider, model and endpoint are unchanged, yet a new id is enough to void the stored proof.
    // The personal key then counts again, and the relay's token no longer belongs on the route.
    using _renewed = openProfile({ ...files, library: [{ ...shipped, id: 'made anew' }] });
    expect(hasValidManagedDefaultSelection()).toBe(false);
    expect(profileUsesManagedRelay()).toBe(false);
  });
});
