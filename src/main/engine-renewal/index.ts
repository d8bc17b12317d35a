/** Makes a profile's running processes follow a change of its files. */
import type { Dashboards } from '../dashboard/index.ts';
import { isGatewayRunning, queueGatewayRestart, queueGatewayStop } from '../gateway/index.ts';
import { createRenewals } from './renewal.ts';

export type { RenewalResult } from './renewal.ts';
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
  return {
    ...renewals,
    /** For the end of the application, which gateways outlive: none may go on with a key that was replaced. */
    async renewWaitingGateways(): Promise<void> {
      await Promise.all(waitingProfiles().map(renewGateway));
    },
  };
}

const renewGateway = async (profile: string) => !(await isGatewayRunning(profile)) || restartGatewayOrStop(profile);

/** True when a new gateway answers. Else it is stopped rather than left on its old settings. Never rejects. */
export async function restartGatewayOrStop(profile: string): Promise<boolean> {
  try {
    if (await queueGatewayRestart(profile)) return true;
    await queueGatewayStop(profile);
  } catch (error) {
    console.error('[relay] queued gateway restart failed:', (error as Error).message);
  }
  return false;
}
