/*
 * Proves a route on the profile's own private server: it derives the route and the expected
 * identity from the gateway environment, starts the server, probes it, and for a managed route
 * compares the identity of the live process. `prove` does that work; the exported function around
 * it logs its failures and has the last word on a managed default selection.
 */
import type { ModelConfig } from '../../../shared/models/model-route.ts';
import { hasValidManagedDefaultSelection } from '../../cloud/index.ts';
import type { PrivateServerClient } from '../../dashboard/index.ts';
import { gatewayIdentityEnvironment, planAgainstLiveIdentity } from '../../gateway/index.ts';
import { type ProbeClient, probeDashboardModelRouteWithClient } from './probe.ts';
import { type DashboardRouteProof, dashboardRouteProofFailure as failure } from './result.ts';
import { dashboardRuntimeRoute } from './routes.ts';

type ProofClient = ProbeClient & Pick<PrivateServerClient, 'start' | 'captureRuntimeIdentity'>;

export interface ProofLimits {
  /** For each request. */
  timeoutMs?: number;
  /** For the whole proof, as a time of the clock. */
  deadline?: number;
}

/** Has the profile's private server say what it makes of the route. */
export async function verifyDashboardModelRoute(
  client: ProofClient,
  profile: string,
  target: ModelConfig,
  limits: ProofLimits = {},
): Promise<DashboardRouteProof> {
  const proof = await prove(client, profile, target, limits);
  // The selection is checked after the probe has succeeded, so it is judged as it stands at the
  // end of the proof.
  if (proof.failure) {
    console.warn(`[dashboard-route-proof] profile=${profile} stage=${proof.failure.stage} code=${proof.failure.code}`);
  } else if (target.managedDefaultProof && !hasValidManagedDefaultSelection(profile, target)) {
    return failure('session-info', 'managed-default-selection-proof-invalid');
  }
  return proof;
}

async function prove(
  client: ProofClient,
  profile: string,
  target: ModelConfig,
  limits: ProofLimits,
): Promise<DashboardRouteProof> {
  const { timeoutMs = 8000, deadline = Number.POSITIVE_INFINITY } = limits;
  // This can throw when no credentials can be given. Here that reaches the caller, whereas the
  // later check below turns it into `false`.
  const { env, runtimeIdentity } = gatewayIdentityEnvironment(profile, target);
  const route = dashboardRuntimeRoute(target, env);
  // Refused before the server is started: neither an empty provider nor `auto` names one that a
  // report could confirm.
  if (['', 'auto'].includes(route.provider) || !route.model)
    return failure('session-create', 'dashboard-session-create-invalid-target');
  try {
    await client.start();
  } catch (error) {
    console.warn(`[dashboard-gateway:${profile}]`, (error as Error).message);
    return failure('transport', 'dashboard-transport-failed');
  }
  // Starting may have used up the time. The exact moment of the deadline already counts as too
  // late.
  if (Date.now() >= deadline) return failure('transport', 'dashboard-transport-failed');

  // Captured after the start and before the probe, so that later checks concern the process that
  // was there to answer. The result is a function, called anew at each check.
  const liveIdentity = client.captureRuntimeIdentity();
  const managedExpected = runtimeIdentity.kind === 'quorvel-managed';
  const proof = await probeDashboardModelRouteWithClient(client, {
    profile,
    route,
    managedExpected,
    timeoutMs,
    deadline,
  });
  if (!proof.dashboardReady || !managedExpected) return proof;

  // Works out the wanted identity again on each call, so credentials that changed since the probe
  // show up as a difference.
  function runtimeIdentityStillCurrent(): boolean {
    try {
      return !planAgainstLiveIdentity(gatewayIdentityEnvironment(profile, target).runtimeIdentity, liveIdentity())
        .changed;
    } catch {
      return false; // No credentials can be given now, so the ones that it has are out of date.
    }
  }
  // Asked once here, then handed on so that the caller can ask again before relying on the proof.
  return runtimeIdentityStillCurrent()
    ? { ...proof, runtimeIdentityStillCurrent }
    : failure('session-info', 'dashboard-managed-owner-mismatch');
}
