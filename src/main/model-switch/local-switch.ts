import type { ModelRuntimeTransactionOutcome } from '../../shared/models/model-change.ts';
import type { CheckedRoute } from '../../shared/models/model-route.ts';
import { loadSession, rootUnavailable } from '../accounts/index.ts';
import { managedRelayEnv, setManagedLoginRequired } from '../cloud/index.ts';
import type { Dashboards } from '../dashboard/index.ts';
import { getModelConfig, listProfileNames } from '../engine-files/index.ts';
import { type EngineRenewal, renewGatewayWhenIdle } from '../engine-renewal/index.ts';
import { isProfileRuntimeTransitioning, whenProfileRuntimeSettled } from '../engine-state/index.ts';
import { outdatedGateways, privateServerClients, retryGateway } from '../gateway/index.ts';
import { isOwnedBoxProviderAlias } from '../model-library/index.ts';
import { captureRootLease } from '../roots/index.ts';
import { type RelayConvergenceDeps, syncManagedRelayAfterModelChange } from './convergence.ts';
import { planModelChange, writeTarget } from './plan.ts';
import { type ProofLimits, verifyDashboardModelRoute } from './proof/verify.ts';
import type { ModelRuntimeTransactionDeps } from './transaction/contract.ts';
import { executeModelRuntimeTransaction } from './transaction/transaction.ts';

const FOREGROUND_MS = 60_000;
const PROOF_REQUEST_MS = 45_000;

/** Changes of the default model of this machine's profiles. */
export function createLocalSwitch(dashboards: Dashboards, renewal: EngineRenewal) {
  /** Profiles whose last change failed half way: their saved route may never have been proved. */
  const unfinished = new Set<string>();

  const relayDeps = (limits?: ProofLimits): RelayConvergenceDeps => ({
    managedRelayActive: (profile) => managedRelayEnv(profile) !== null,
    hasSession: () => Boolean(loadSession()),
    setManagedLoginRequired,
    provisionAfterChange: renewal.provisionAfterChange,
    renewGatewayWhenIdle,
    async verifyDashboardRoute(profile, target) {
      // One that was started on other keys or another endpoint would prove nothing of the present ones.
      if (privateServerClients.get(profile)?.needsRelayRestart()) void renewal.renewPrivateServerWhenIdle(profile);
      // A new key or token may have asked for the same: nobody is to end the server during its proof.
      await renewal.whenPrivateServerRenewed(profile);
      while (isProfileRuntimeTransitioning(profile)) await whenProfileRuntimeSettled(profile);
      return verifyDashboardModelRoute(dashboards.getPrivateServerClient(profile), profile, target, limits);
    },
  });

  /** `canWriteConfig` is for a default that nobody asked for: it gives way to the user's. */
  async function setLocalModelConfigDetailed(
    asked: CheckedRoute,
    profile: string,
    canWriteConfig?: () => boolean,
  ): Promise<ModelRuntimeTransactionOutcome> {
    const deadline = Date.now() + FOREGROUND_MS;
    const sameRoot = captureRootLease(rootUnavailable);
    const profiles = await listProfileNames().catch(() => [profile]); // They only tell which names are taken.
    const plan = planModelChange(asked, profile);
    const deps: ModelRuntimeTransactionDeps = {
      canWriteConfig,
      writeConfig() {
        // Noted first: this run may be killed before the gateway has followed.
        if (plan.spawnIdentityChanged) outdatedGateways.add(profile);
        writeTarget(plan.target, profile, profiles);
      },
      readConfig: () => getModelConfig(profile),
      converge: (transition, onStage) =>
        syncManagedRelayAfterModelChange(
          relayDeps({ timeoutMs: PROOF_REQUEST_MS, deadline }),
          profile,
          transition,
          onStage,
        ),
      isOwnedProviderAlias: (route, provider) => sameRoot() && isOwnedBoxProviderAlias(route, provider, profile),
    };
    const outcome = await executeModelRuntimeTransaction(deps, {
      ...plan,
      profile,
      unfinished: unfinished.has(profile),
      foregroundDeadlineMs: deadline,
    });
    if (outcome.ok) {
      unfinished.delete(profile);
      retryGateway(profile); // it may have had no model to start with
    } else if (outcome.stage !== 'preflight') unfinished.add(profile);
    const { code, stage, configState, timings } = outcome;
    console.info('[model-switch]', JSON.stringify({ profile, code, stage, configState, timings }));
    return outcome;
  }

  return { setLocalModelConfigDetailed };
}
