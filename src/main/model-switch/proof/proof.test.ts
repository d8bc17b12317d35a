/*
 * Runs the probe against a fake client and checks separately how `provedSessionInfoRoute` reads
 * managed evidence. The first table feeds events to the wait and expects a result code, with the
 * conversation closed in each case. The second changes one part of a valid managed report at a
 * time.
 */
import { expect, test, vi } from 'vitest';
import type { DashboardNotification } from '../../../shared/dashboard/protocol.ts';
import { type ProbeClient, probeDashboardModelRouteWithClient } from './probe.ts';
import { provedSessionInfoRoute } from './routes.ts';

const route = { provider: 'zai', model: 'm', baseUrl: 'https://relay.example/v1' };
const direct = { provider: 'zai', model: 'm', api_mode: 'chat_completions', base_url: route.baseUrl };
/**
 * The default id is the one that the fake `session.create` returns, so another id makes it a
 * stranger's event.
 */
const info = (payload: object, session_id = 's') => ({ type: 'session.info', session_id, payload });

test.each<[string, DashboardNotification[], string | undefined]>([
  ['a report that came before the wait', [info(direct)], undefined],
  ["another conversation's report", [info(direct, 'other')], 'dashboard-session-info-failed'],
  [
    'a report without an address',
    [info({ ...direct, base_url: undefined })],
    'dashboard-session-info-invalid-response',
  ],
  ['an error', [{ type: 'error', session_id: 's' }], 'dashboard-session-build-failed'],
])('the probe is closed after %s', async (_, events, code) => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const request = vi.fn().mockResolvedValue({ session_id: 's' });
  const client: ProbeClient = {
    request,
    eventStreamGeneration: () => 1,
    // Events are offered as ones that have already arrived; `onEvent` delivers none. A row without
    // a deciding event therefore ends by the 10 ms timeout.
    findRecentEvent: (fits) => events.findLast(fits),
    onEvent: () => () => {},
  };
  const probe = {
    profile: 'default',
    route,
    managedExpected: false,
    timeoutMs: 10,
    deadline: Number.POSITIVE_INFINITY,
  };
  const proof = await probeDashboardModelRouteWithClient(client, probe);
  expect([proof.dashboardReady, proof.failure?.code]).toEqual([!code, code]);
  expect(request.mock.calls.map(([method]) => method)).toEqual(['session.create', 'session.close']);
  // The route has an address, but its provider is in the `zai` slot, so the address must stay out
  // of the request.
  expect(request.mock.calls[0]?.[1]).not.toHaveProperty('base_url');
});

test.each<[string, object, string | undefined, boolean]>([
  ['its slot', {}, undefined, true],
  ['another slot', { credential_slot: 'deepseek' }, undefined, false],
  ["the user's own key", { route_kind: 'byok' }, undefined, false],
  ['no mode where one was asked for', {}, 'chat_completions', false],
  ['the mode that was asked for', { api_mode_present: true, api_mode: 'chat_completions' }, 'chat_completions', true],
])('a managed route and %s', (_, fields, apiMode, proves) => {
  const evidence = {
    provider: 'zai',
    model: 'm',
    route_kind: 'managed',
    credential_slot: 'zai',
    api_mode_present: false,
    api_mode: '',
  };
  const proved = provedSessionInfoRoute({ ...direct, route: { ...evidence, ...fields } }, { ...route, apiMode }, true);
  // The mode is expected even where none was asked for: the live one, `chat_completions`, is then
  // what gets reported.
  expect(proved).toEqual(proves ? { ...route, apiMode: 'chat_completions' } : undefined);
});
