/*
 * Checks that a session's route counts as proven only when the engine's evidence agrees with the
 * choice, and that choices are put into the engine's words correctly. The mismatch cases pass a
 * choice through `selectedRoute` first and then give it to `routeMismatch` with a hand-made
 * evidence record. The shared fixtures are never changed; a case spreads them and overrides single
 * fields.
 */
import { expect, test } from 'vitest';
import type { DurableRoute } from '../../../../shared/dashboard/protocol.ts';
import type { SessionModelOverride } from '../../../../shared/models/session-route.ts';
import { managedRuntimeCapabilityOwnsRoute, routeMismatch } from './proof.ts';
import { dashboardClientRouteIdentity, dashboardModelConfigValue, routeParams, selectedRoute } from './selection.ts';

const chosen: SessionModelOverride = { provider: 'custom', model: 'm', baseUrl: 'http://LOCAL.example:80/v1/' };
/**
 * Equal to `chosen` only after normalizing: the host differs in case, port 80 and the final slash
 * are gone, and `custom` has to accept `custom:lab`. The first row below depends on this.
 */
const live: DurableRoute = {
  provider: 'custom:lab',
  model: 'm',
  base_url: 'http://local.example/v1',
  api_mode_present: false,
  route_kind: 'custom',
};
const managed: DurableRoute = { ...live, provider: 'zai', route_kind: 'managed', credential_slot: 'zai' };

// A row overrides fields of `chosen` and `live`; undefined stands for a proven route. Because
// `routeMismatch` stops at its first finding, a row must not break anything checked earlier than
// the reason it names.
test.each<[string | undefined, Partial<SessionModelOverride>, DurableRoute]>([
  [undefined, {}, {}],
  ['provider-or-model', { model: 'n' }, {}],
  ['provider-or-model', { provider: 'openai' }, {}],
  ['api-mode-presence-invalid', {}, { api_mode_present: 'yes' as never }],
  ['api-mode-missing', { apiMode: 'chat_completions' }, {}],
  ['api-mode-value', { apiMode: '' }, { api_mode_present: true, api_mode: 'chat_completions' }],
  ['api-mode-invalid', {}, { api_mode_present: true, api_mode: 'telepathy' }],
  ['api-mode-type', {}, { api_mode_present: true }],
  ['api-mode-empty', {}, { api_mode_present: true, api_mode: '' }],
  ['api-mode-presence-value', {}, { api_mode: 'chat_completions' }],
  ['base-url', { baseUrl: 'http://other.example/v1' }, {}],
  ['route-kind-missing', {}, { route_kind: '' }],
  [undefined, { provider: 'GLM', baseUrl: '' }, managed],
  [undefined, { provider: 'auto', baseUrl: '' }, { ...managed, credential_slot: 'deepseek' }],
  ['credential-slot', { provider: 'auto', baseUrl: '' }, managed],
])('%s: the choice %j on the route %j', (mismatch, choice, route) => {
  // Level 6 is just enough for a route to count; the next test shows that 5 is not.
  const evidence = { desktop_contract: 6, route: { ...live, ...route } };
  expect(routeMismatch(selectedRoute({ ...chosen, ...choice }), evidence)).toBe(mismatch);
});

test('an engine that proves nothing is not believed', () => {
  expect(routeMismatch(selectedRoute(chosen), { desktop_contract: 7 })).toBe('route-missing');
  expect(routeMismatch(selectedRoute(chosen), { desktop_contract: 5, route: live })).toBe('route-missing');
});

test('managed credentials are owned only by the set and the slot that they belong to', () => {
  // The refusals below differ from this accepted pair in the slot, the set's version or the kind
  // of route.
  const owner = { desktop_contract: 6, managed: { id: 'quorvel-managed-deepseek-zai', version: 1, slots: ['zai'] } };
  expect(managedRuntimeCapabilityOwnsRoute(owner, managed)).toBe(true);
  expect(managedRuntimeCapabilityOwnsRoute(owner, { ...managed, credential_slot: 'deepseek' })).toBe(false);
  expect(managedRuntimeCapabilityOwnsRoute({ ...owner, managed: { ...owner.managed, version: 2 } }, managed)).toBe(
    false,
  );
  expect(managedRuntimeCapabilityOwnsRoute(owner, live)).toBe(false);
});

test('a server on this machine speaks its own mode; an absent mode isn’t an empty one', () => {
  expect(selectedRoute({ provider: 'custom', model: 'm', baseUrl: 'http://localhost:11434/v1' }).apiMode).toBe(
    'chat_completions',
  );
  // An omitted mode is written into the identity as a marker, so it can't equal the empty string.
  expect(dashboardClientRouteIdentity(chosen)).not.toBe(dashboardClientRouteIdentity({ ...chosen, apiMode: '' }));
  expect(routeParams(selectedRoute({ provider: 'auto', model: 'm', baseUrl: '' }))).toEqual({});
});

test.each(['m --global', 'm\n--global', '-m'])('a model called %j can’t add options to the switch', (model) => {
  expect(() => dashboardModelConfigValue(selectedRoute({ provider: 'p', model, baseUrl: '' }))).toThrow(
    '这条消息没有发出',
  );
});
