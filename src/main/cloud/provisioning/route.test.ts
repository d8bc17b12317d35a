/*
 * Checks when a route leaves the relay and when it returns. Each test opens a profile of its own
 * that `using` puts away at the end, lets route.ts act on it, and reads the address back through
 * getModelConfig. The relay flag is held by relay.ts rather than by the profile, so the test that
 * switches it off also switches it on again.
 */
import { expect, test, vi } from 'vitest';
import { DEEPSEEK_BASE_URL } from '../../../shared/models/managed-default.ts';
import { getModelConfig, setEnvValue } from '../../engine-files/index.ts';
import { openProfile, RELAY } from '../profile.fixture.ts';
import { refreshRelayFlag } from '../relay.ts';
import { alignRoute, leaveRelayIfDue } from './route.ts';

const model = { provider: 'deepseek', default: 'deepseek-v4-pro', base_url: RELAY };

function alignedAddress(): string {
  alignRoute('default');
  return getModelConfig().baseUrl;
}

/**
 * The spy on fetch ends with this function, but the answer stays in the flag that alignRoute asks
 * later.
 */
async function switchRelay(relay: 'on' | 'off'): Promise<void> {
  using _service = vi.spyOn(globalThis, 'fetch').mockResolvedValue(Response.json({ relay }));
  await refreshRelayFlag('');
}

test('a key of one’s own takes the route off the relay, until it is cleared', () => {
  using _profile = openProfile({ model, env: { DEEPSEEK_API_KEY: 'sk-own' } });
  expect(alignedAddress()).toBe(DEEPSEEK_BASE_URL);
  // The way back depends on the call before: it noted the direct route it had set, and the route
  // still matches that note.
  setEnvValue('DEEPSEEK_API_KEY', '');
  expect(alignedAddress()).toBe(RELAY);
});

test('so does the flag, until it is on again', async () => {
  using _profile = openProfile({ model });
  await switchRelay('off');
  expect(alignedAddress()).toBe(DEEPSEEK_BASE_URL);
  await switchRelay('on');
  expect(alignedAddress()).toBe(RELAY);
});

test('a direct route that the user chose stays', () => {
  // No note says that the application moved this route, and managedRelayEnv is null for a direct
  // endpoint, so neither condition for a move holds.
  using _profile = openProfile({ model: { ...model, base_url: DEEPSEEK_BASE_URL } });
  expect(alignedAddress()).toBe(DEEPSEEK_BASE_URL);
});

test('before an engine starts, a key among the credentials takes it off as well', () => {
  const key = { source: 'manual', auth_type: 'api_key', base_url: DEEPSEEK_BASE_URL, access_token: 'sk-own' };
  using _profile = openProfile({ model, credentials: [key] });
  leaveRelayIfDue('default');
  expect(getModelConfig().baseUrl).toBe(DEEPSEEK_BASE_URL);
});
