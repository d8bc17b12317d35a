import { type DashboardStatus, SERVER_AT_WORK } from '../../shared/dashboard/status.ts';
import { diagnosticSessionRoute } from '../../shared/models/session-route.ts';
import {
  captureOrgRuntimeLease,
  catalogDefaultSettlement,
  currentOrgRuntimeContext,
  injectDashboardRuntimeSnapshot,
  leaveRelayIfDue,
  type ManagedRouteOverride,
  managedLoginRequired,
  managedRelayEnv,
  ORG_RUNTIME_POLICY_UNAVAILABLE,
  provisionForStart,
  RELAY_TOKEN_PLACEHOLDER,
  type RuntimeCredentialIdentity,
  requireOrgRuntimeCapability,
  runtimeCredentialIdentityEquals,
} from '../cloud/index.ts';
import { addCommandSecrets, prepareProfileForStart } from '../engine-files/index.ts';
import { compatibilityWarning, ensureLocalDashboardCompatibility } from '../engine-patch/index.ts';
import {
  backendUpdateGeneration,
  isBackendUpdateInFlight,
  isProfileRuntimeTransitioning,
  MODEL_ENVIRONMENT_TRANSITIONING,
  ownsProfileRuntimeTransition,
  type RuntimeTransitionLease,
  redactInstallerText,
  setBackendSelfCheck,
} from '../engine-state/index.ts';
import { keepKeysFromStrangers } from '../model-library/index.ts';
import { profileExists, profileOrActive } from '../profile-paths/index.ts';
import { captureRootLease, type RootLease } from '../roots/index.ts';
import type { ClosedDoor } from './closed-door.ts';
import { getFreePort } from './free-port.ts';
import { type LaunchParts, launchDashboard } from './launch.ts';
import { unsupportedReasonForLocalSpawn } from './program.ts';
import type { ManagedDashboard } from './registry.ts';
import { requestJson } from './requests.ts';
import { findAtStart, servesRoute } from './route-needs.ts';

export interface StartParts extends LaunchParts {
  /** True once the application ends: nothing may be started any more. */
  closing(): boolean;
  /** Whether the profile’s server is at work; one that doesn’t say counts as such for a while. */
  mayServerWork(profile: string): Promise<boolean>;
  /** Lets no message through to a server that is about to end. */
  whileNoneIsSent: ClosedDoor['whileClosed'];
  /** A start has got the token that was missing; gateways may still go without. */
  relayTokenArrived?(): void;
}

interface Start {
  key: string;
  override?: ManagedRouteOverride;
  fence?: RuntimeTransitionLease | null;
  current: RootLease;
  /** Proves that a freshly installed engine starts: always a local server, and always a new one. */
  afterReplacement?: boolean;
}

export function createDashboardStart(parts: StartParts) {
  const { registry } = parts;

  /**
   * Gives the address of a server that is proved ready: the running one when it has the right credentials. One at work is
   * never ended for others: it serves whatever needs none of them, and `SERVER_AT_WORK` answers the rest.
   */
  async function startDashboard(
    profile?: string,
    override?: ManagedRouteOverride,
    fence?: RuntimeTransitionLease | null,
    current: RootLease = () => true,
  ): Promise<DashboardStatus> {
    const owned = captureRootLease(() => !current());
    if (!owned()) return refused(MODEL_ENVIRONMENT_TRANSITIONING);
    const key = profileOrActive(profile);
    // A server started before the first model is chosen would have no credentials for it.
    const choosing = !fence && catalogDefaultSettlement(key);
    if (choosing) await choosing;
    const orgPays = currentOrgRuntimeContext() !== null && managedRelayEnv(key, override) !== null;
    const sameOrg = captureOrgRuntimeLease();

    const start: Start = { key, override, fence, current: owned };
    const status = await registry.serializeDashboardStart(key, () => startDashboardOnce(start));
    if (!owned()) return refused(MODEL_ENVIRONMENT_TRANSITIONING);
    if (!orgPays || !status.running || !status.connection) return status;

    const { baseUrl, token } = status.connection;
    try {
      if (!sameOrg()) throw new Error(ORG_RUNTIME_POLICY_UNAVAILABLE);
      const answer = await requestJson(new URL('/api/status', baseUrl).href, token);
      if (!owned() || !sameOrg()) throw new Error(ORG_RUNTIME_POLICY_UNAVAILABLE);
      requireOrgRuntimeCapability(answer, true);
      return status;
    } catch {
      // Whatever the reason: without proof of the policy the organisation doesn't pay. The server may go on for others.
      return refused(ORG_RUNTIME_POLICY_UNAVAILABLE);
    }
  }

  /** Starts the active profile's server from a program that was just replaced; `current` is the replacing run's lease. */
  function startDashboardAfterBackendReplacement(current: RootLease): Promise<DashboardStatus> {
    const key = profileOrActive();
    const replacing = () => current() && isBackendUpdateInFlight();
    return registry.serializeDashboardStart(key, () =>
      startDashboardOnce({ key, current: replacing, afterReplacement: true }),
    );
  }

  async function startDashboardOnce(start: Start): Promise<DashboardStatus> {
    const { key, override, current, afterReplacement = false } = start;
    if (!current()) return refused(MODEL_ENVIRONMENT_TRANSITIONING);
    const early = refusal(start);
    if (early) return refused(early);

    leaveRelayIfDue(key);
    function snapshot() {
      const env = { ...process.env };
      return { env, ...injectDashboardRuntimeSnapshot(env, key, override) };
    }
    let wanted = snapshot();
    const failsClosed = () =>
      wanted.runtimeIdentity.kind === 'quorvel-managed' && wanted.givenRelayToken === RELAY_TOKEN_PLACEHOLDER;
    if (!afterReplacement && failsClosed()) {
      const { org } = await provisionForStart(key, override);
      if (!current()) return refused(MODEL_ENVIRONMENT_TRANSITIONING);
      if (org?.ok === false) {
        const signedOut = org.error === 'login-required';
        return { ...refused('org-runtime-credential-unavailable'), signedOut, orgReasons: org.reasons ?? [] };
      }
      wanted = snapshot();
      if (failsClosed()) return { ...refused('managed-credential-unavailable'), signedOut: managedLoginRequired() };
      parts.relayTokenArrived?.();
    }

    const present = registry.live(key);
    if (present) {
      const { connection } = present;
      const { logPath } = connection;
      if (afterReplacement) return refused('Existing dashboard cannot prove startup of the replacement');
      const asItIs: DashboardStatus = {
        supported: true,
        running: true,
        connection: { ...connection, alreadyRunning: true },
        logPath,
      };
      addCommandSecrets(wanted.env, key);
      const serves = !override || servesRoute(present.found, findAtStart(key, wanted.env), key, override);
      if (serves && !dashboardRuntimeIdentityNeedsRestart(wanted.runtimeIdentity, present.runtimeIdentity)) {
        return asItIs;
      }
      if (await parts.mayServerWork(key)) return serves ? asItIs : refused(SERVER_AT_WORK);
      const ended = await parts.whileNoneIsSent(async () => {
        if ((await parts.mayServerWork(key)) || !current()) return;
        logRestart(key, present, wanted.runtimeIdentity, override);
        return parts.endServer(present);
      });
      if (!current()) return refused(MODEL_ENVIRONMENT_TRANSITIONING);
      if (!ended) return serves ? asItIs : refused(SERVER_AT_WORK);
      if (!ended.clean) {
        return { ...refused('Dashboard model credentials did not stop cleanly. Restart Quorvel.'), logPath };
      }
      registry.remove(key, present);
    }

    const unsupported = unsupportedReasonForLocalSpawn();
    if (unsupported) {
      setBackendSelfCheck(current, { startup: 'failed' });
      const error = redactInstallerText(unsupported);
      return { supported: false, running: false, startupFailed: current(), error };
    }

    const [port, patch, finish] = await Promise.all([
      getFreePort(),
      ensureLocalDashboardCompatibility(),
      prepareProfileForStart(key),
    ]);
    const late = refusal(start);
    if (late) return refused(late);
    keepKeysFromStrangers(key);
    const generation = backendUpdateGeneration();
    const sameProgram = () => current() && !parts.closing() && backendUpdateGeneration() === generation;
    const warning = compatibilityWarning(patch);
    return launchDashboard(parts, { key, port, override, finish, current: sameProgram, warning });
  }

  /** Asked again after every wait. */
  function refusal({ key, fence, current, afterReplacement }: Start): string | undefined {
    const held = fence ? !ownsProfileRuntimeTransition(fence, key) : isProfileRuntimeTransitioning(key);
    if (!current() || parts.closing() || held) return MODEL_ENVIRONMENT_TRANSITIONING;
    if (!profileExists(key)) return 'profile-not-found';
    return !afterReplacement && isBackendUpdateInFlight() ? 'Quorvel backend update in progress' : undefined;
  }

  return { startDashboard, startDashboardAfterBackendReplacement };
}

/** True when a server was given other credentials than it would get now. */
export function dashboardRuntimeIdentityNeedsRestart(
  expected: RuntimeCredentialIdentity,
  observed: RuntimeCredentialIdentity | null | undefined,
): boolean {
  return !runtimeCredentialIdentityEquals(expected, observed);
}

const refused = (error: string): DashboardStatus => ({ supported: true, running: false, error });

function logRestart(
  profile: string,
  { runtimeIdentity }: ManagedDashboard,
  wanted: RuntimeCredentialIdentity,
  override: ManagedRouteOverride | undefined,
): void {
  const { provider, model, baseUrl, apiMode } = override ?? {};
  console.info('[route-diagnostic]', {
    stage: 'dashboard-runtime-restart',
    profile,
    previousKind: runtimeIdentity.kind,
    requestedKind: wanted.kind,
    requested: diagnosticSessionRoute(provider, model, baseUrl, apiMode),
  });
}
