/*
 * Opens a short-lived conversation on one model route, listens for what the engine reports about
 * it, and turns that into a `DashboardRouteProof`. The id that `session.create` returns is the
 * thread through the rest: `hearOf` uses it to tell this conversation's events from others, and
 * the closing request names it. One `Probe` carries the limits for both phases, so time spent on
 * creating is no longer there for listening. Failed requests and late reports come back as coded
 * failures, not as exceptions.
 */
import type { DashboardNotification } from '../../../shared/dashboard/protocol.ts';
import { managedProviderSlot } from '../../../shared/models/managed-route.ts';
import type { ModelRoute } from '../../../shared/models/model-route.ts';
import { ORG_RUNTIME_POLICY_UNAVAILABLE, requireOrgRuntimeCapability } from '../../cloud/index.ts';
import { type PrivateServerClient, waitForEngineEvent } from '../../dashboard/index.ts';
import { type DashboardRouteProof, dashboardRouteProofFailure as failure } from './result.ts';
import { provedSessionInfoRoute } from './routes.ts';

export type ProbeClient = Pick<
  PrivateServerClient,
  'request' | 'eventStreamGeneration' | 'findRecentEvent' | 'onEvent'
>;

interface Probe {
  profile: string;
  route: ModelRoute;
  managedExpected: boolean;
  /** For each wait. */
  timeoutMs: number;
  /** For all of them together. */
  deadline: number;
}

/**
 * With `timeoutMs` 8000 and a deadline 3000 ms away this gives 3000. Past the deadline it is
 * negative, so callers test or clamp it.
 */
const timeLeft = ({ timeoutMs, deadline }: Probe) => Math.min(timeoutMs, deadline - Date.now());

/** Opens a conversation on the route, hears what the engine says of it, and closes it again whatever that was. */
export async function probeDashboardModelRouteWithClient(
  client: ProbeClient,
  probe: Probe,
): Promise<DashboardRouteProof> {
  const { provider, model, baseUrl, apiMode } = probe.route;
  const params = {
    cols: 96,
    source: 'desktop-model-switch-probe',
    profile: probe.profile,
    provider,
    model,
    // A managed GLM endpoint is given to the process, never to a conversation.
    ...(baseUrl && managedProviderSlot(provider) !== 'zai' && { base_url: baseUrl }),
    ...(apiMode !== undefined && { api_mode: apiMode }),
  };
  // Read once, so that the create and the close name the same generation even if the stream's
  // changes in between.
  const generation = client.eventStreamGeneration();
  let id: string;
  try {
    // Thrown into the `catch` below: running out of time here gets the same code as a refused
    // request.
    if (timeLeft(probe) <= 0) throw new Error('no time left');
    id = String((await client.request('session.create', params, timeLeft(probe), generation))?.session_id ?? '');
  } catch {
    return failure('session-create', 'dashboard-session-create-failed'); // The caller logs the code.
  }
  // Without an id there is nothing to listen for or to close, so this returns before the `try`
  // that closes.
  if (!id) return failure('session-create', 'dashboard-session-create-invalid-response');
  try {
    // The `await` matters: without it the `finally` would close the conversation before its report
    // was heard.
    return await hearOf(id, client, probe);
  } finally {
    // One that stays open holds nothing, and ends with its server.
    await client
      .request('session.close', { session_id: id }, Math.min(probe.timeoutMs, 1000), generation)
      .catch(() => {});
  }
}

async function hearOf(id: string, client: ProbeClient, probe: Probe): Promise<DashboardRouteProof> {
  const { profile, route, managedExpected } = probe;
  const seen = { events: 0, sessionInfo: 0, incomplete: 0, other: 0 };
  const proved = (event: DashboardNotification) => provedSessionInfoRoute(event.payload, route, managedExpected);
  // Used as the filter of the wait, but it also counts what it sees. An `error` ends the wait at
  // once. A `session.info` that proves too little doesn't, since a fuller one may follow; it
  // leaves events=1 sessionInfo=1 incomplete=1 other=0.
  function decides(event: DashboardNotification): boolean {
    if (event.session_id !== id || Date.now() > probe.deadline) return false;
    seen.events += 1;
    if (event.type === 'error') return true;
    seen[event.type === 'session.info' ? 'sessionInfo' : 'other'] += 1;
    if (event.type !== 'session.info') return false;
    if (proved(event)) return true;
    seen.incomplete += 1;
    return false;
  }

  const event = await waitForEngineEvent(client, decides, Math.max(0, timeLeft(probe))).catch(() => undefined); // Too late.
  const result = event ? (event.type === 'error' ? 'error' : 'complete') : 'timeout';
  const counts = Object.entries(seen).map(([name, count]) => `${name}=${count}`);
  console.info(
    `[dashboard-route-probe] profile=${profile} wsGeneration=${client.eventStreamGeneration()} result=${result} ${counts.join(' ')}`,
  );

  // The counts tell two timeouts apart: reports came but said too little, or no report came.
  if (!event)
    return failure(
      'session-info',
      seen.incomplete > 0 ? 'dashboard-session-info-invalid-response' : 'dashboard-session-info-failed',
    );
  if (event.type === 'error') return failure('session-info', 'dashboard-session-build-failed');
  try {
    requireOrgRuntimeCapability(event.payload, managedExpected);
  } catch {
    return failure('session-info', ORG_RUNTIME_POLICY_UNAVAILABLE); // Also when nobody can say whose root this is.
  }
  // `decides` let this event through because it proves a route, so the `null` is there for the
  // type. Whether that route is the one asked for isn't settled here.
  return { dashboardReady: true, modelOptions: proved(event) ?? null, runtimeRoute: route };
}
