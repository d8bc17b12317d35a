import { expect, test } from 'vitest';
import { MANAGED_CAPABILITY_SET } from '../../shared/models/managed-route.ts';
import type { SessionRouteRecord } from '../../shared/models/session-route.ts';
import { normalizeOverride, withStoredManagedRoute } from './model-override.ts';

const asked = { provider: 'glm', model: ' glm-5 ', baseUrl: ' ' };
const managed = {
  credentialSlot: 'zai',
  capabilitySetId: MANAGED_CAPABILITY_SET.id,
  capabilitySetVersion: MANAGED_CAPABILITY_SET.version,
} as const;
const stored: SessionRouteRecord = {
  schemaVersion: 2,
  sessionId: 's',
  provider: 'zai',
  model: 'glm-5',
  baseUrl: '',
  apiModePresent: false,
  apiMode: '',
  routeKind: 'managed',
  ...managed,
  provenance: 'agent-live',
  migrationVersion: 1,
};

test('an absent API mode stays absent, an empty one empty, an unknown one is refused', () => {
  expect(normalizeOverride(asked)).not.toHaveProperty('apiMode');
  expect(normalizeOverride({ ...asked, apiMode: '' })).toHaveProperty('apiMode', '');
  expect(() => normalizeOverride({ ...asked, apiMode: ' ' })).toThrow('invalid-model-api-mode');
  expect(() => normalizeOverride({ ...asked, apiMode: 'telepathy' })).toThrow('invalid-model-api-mode');
});

test('a conversation that was proved managed goes on so', () => {
  expect(withStoredManagedRoute(asked, stored)).toEqual({ ...asked, routeKind: 'managed', ...managed });
});

test.each([
  ['nothing is stored', asked, null],
  ['the page names an endpoint', { ...asked, baseUrl: 'https://x.example' }, stored],
  ['the page names an API mode', { ...asked, apiMode: '' }, stored],
  ['the page names another model', { ...asked, model: 'glm-4' }, stored],
  ['the page names another provider', { ...asked, provider: 'deepseek' }, stored],
  ['the stored route is the user’s own', asked, { ...stored, routeKind: 'byok' as const }],
  ['the managed service has changed', asked, { ...stored, capabilitySetVersion: 99 }],
])('the page’s request stays as it is when %s', (_, request, record) => {
  expect(withStoredManagedRoute(request, record)).toBe(request);
});
