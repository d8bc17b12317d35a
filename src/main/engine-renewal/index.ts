/** Makes a profile's running processes follow a change of its files. */

import { setTimeout as wait } from 'node:timers/promises';
import type { TokenReplacement } from '../../shared/models/token-replacement.ts';
import { loadSession } from '../accounts/index.ts';
import {
  deleteSavedRelayToken,
  forgetRelayToken,
  gatewayNeedsRelayRestart,
  getRelayToken,
  givenRelayTokenOf,
  isRelayTokenTaken,
  managedLoginRequired,
  managedRelayEnv,
  provisionOnStartup,
  RELAY_TOKEN_PLACEHOLDER,
  replaceRelayToken,
  setManagedLoginRequired,
} from '../cloud/index.ts';
import type { Dashboards } from '../dashboard/index.ts';
import { getModelConfig } from '../engine-files/index.ts';
import { whenProfileRuntimeSettled } from '../engine-state/index.ts';
import {
  isGatewayRunning,
  managedRuntimeNeedsRelayRestart,
  queueGatewayStop,
  restartGateway,
  runningGatewayProfiles,
  runningManagedRuntimeProfiles,
} from '../gateway/index.ts';
import { getActiveProfileNameSync } from '../profile-paths/index.ts';
import { createLoginRenewal } from './login.ts';
import { createRenewals } from './renewal.ts';
import { createTokenWatch } from './token-watch.ts';

const TOKEN_WATCH_MS = 60_000;

export type EngineRenewal = ReturnType<typeof createEngineRenewal>;

/** `isCarryingTurn` tells of the turns on the legacy road, which no dashboard knows of. */
export function createEngineRenewal(dashboards: Dashboards, isCarryingTurn = (_profile: string) => false) {
  const { waitingProfiles, ...renewals } = createRenewals({
    isAtWork: async (profile) => isCarryingTurn(profile) || dashboards.hasActiveDashboardWork(profile),
    /** The two servers come back when they are needed; a gateway that ran comes back at once. */
    async renew(profile, lease) {
      const stopped = await Promise.all([
        dashboards.stopDashboardAndKillWorkers({ kind: 'profile', profile }),
        dashboards.stopPrivateServer(profile),
      ]);
      lease.release();
      return (await renewGateway(profile)) && stopped.every(({ clean }) => clean);
    },
  });

  async function provision(profile = getActiveProfileNameSync()): Promise<boolean> {
    try {
      const { ok, routeMoved } = await provisionOnStartup(profile);
      if (routeMoved) await renewals.renewProfileWhenIdle(profile);
      return ok;
    } catch (error) {
      console.error('[relay] provision error:', (error as Error).message);
      return false;
    }
  }

  const gatewaysOnRelay = async () => (await runningGatewayProfiles()).filter((profile) => managedRelayEnv(profile));

  const login = createLoginRenewal({
    forgetTokens() {
      forgetRelayToken();
      deleteSavedRelayToken();
    },
    heldToken: getRelayToken,
    provision,
    staleDashboards: dashboards.dashboardProfilesNeedingRelayRestart,
    staleGateways: () => staleGateways(dashboards),
    gatewaysOnRelay,
    stopDashboards: (profiles) => dashboards.stopDashboardAndKillWorkers({ kind: 'profiles', profiles }),
    stopGateway: queueGatewayStop,
    restartGateway: restartGatewayOrStop,
    hasRestartableModelSelection,
    gatewaysAwaitingRestart,
    managedRelayActive: () => managedRelayEnv(getActiveProfileNameSync()) !== null,
    setManagedLoginRequired,
  });

  /** For a profile whose chat met a refusal of the relay's token. Every engine that has the old one gets the new one. */
  async function replaceRefusedToken(profile: string): Promise<TokenReplacement> {
    const staleDashboards = dashboards.dashboardProfilesNeedingRelayRestart;
    const isLate = getRelayToken() !== null && staleDashboards().includes(profile);
    const outcome = isLate ? 'replaced' : await replaceRelayToken(profile);
    if (outcome !== 'replaced') return outcome;
    for (const stale of new Set([...staleDashboards(), ...(await staleGateways(dashboards))])) {
      void renewals.renewProfileWhenIdle(stale);
    }
    await renewals.whenRenewed(profile);
    return outcome;
  }

  return {
    ...renewals,
    ...login,
    /** One that got only the placeholder serves messengers and jobs: no chat may ever come to ask for the token. */
    async gatewayStarted(profile: string): Promise<void> {
      if (givenRelayTokenOf(profile) !== RELAY_TOKEN_PLACEHOLDER || !loadSession() || managedLoginRequired()) return;
      if (!gatewayNeedsRelayRestart(profile) && !(await provision(profile))) return;
      await whenProfileRuntimeSettled(profile);
      await login.handTokenToGateways();
    },
    replaceRefusedToken,
    /** For as long as the application runs. */
    async watchRelayToken(): Promise<never> {
      const look = createTokenWatch({
        gatewaysOnRelay,
        heldToken: getRelayToken,
        isTokenTaken: isRelayTokenTaken,
        replaceToken: replaceRefusedToken,
      });
      for (;;) {
        await wait(TOKEN_WATCH_MS, undefined, { ref: false });
        await look().catch((error) => console.warn('[relay] the token was not looked at:', error.message));
      }
    },
    /** For the end of the application, which gateways outlive: none may go on with a key that was replaced. */
    async renewWaitingGateways(): Promise<void> {
      await Promise.all(waitingProfiles().map(renewGateway));
    },
  };
}

/** Profiles whose gateway a change has stopped, and that hasn't come back yet. */
export const gatewaysAwaitingRestart = new Set<string>();

/** A private server that runs alone is ended here, and is no reason to start a gateway. */
async function staleGateways(dashboards: Dashboards): Promise<string[]> {
  const stale: string[] = [];
  for (const profile of await runningManagedRuntimeProfiles()) {
    if (!(await managedRuntimeNeedsRelayRestart(profile))) continue;
    if ((await isGatewayRunning(profile)) || !(await dashboards.stopPrivateServer(profile)).clean) stale.push(profile);
  }
  return stale;
}

function hasRestartableModelSelection(profile: string): boolean {
  try {
    return getModelConfig(profile).model.trim() !== '';
  } catch {
    return false; // the engine couldn't read it either
  }
}

const renewGateway = async (profile: string) => !(await isGatewayRunning(profile)) || restartGatewayOrStop(profile);

/** True when a new gateway answers. Else it is stopped rather than left on its old settings. Never rejects. */
export async function restartGatewayOrStop(profile: string): Promise<boolean> {
  try {
    if (await restartGateway(profile)) return true;
    await queueGatewayStop(profile);
  } catch (error) {
    console.error('[relay] queued gateway restart failed:', (error as Error).message);
  }
  return false;
}
