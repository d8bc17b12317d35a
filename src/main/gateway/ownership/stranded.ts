import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { endProcessTrees } from '../../processes/index.ts';
import { getProfilePort } from '../ports.ts';
import { PID_FILE } from '../records/pid-record.ts';
import { type GatewayRun, liveChild } from '../run.ts';
import { ownGatewaysOn } from './port-holder.ts';
import { lookAtRecordedGateway } from './recorded-gateway.ts';

/**
 * Ends a gateway that lives on while its data folder was moved, or deleted and made anew: no other proof fits it any more.
 * Only for its user, who has asked for its end or for another one. True when there was one and it has ended.
 */
export function endStrandedGateway(run: GatewayRun, profile: string): Promise<boolean> {
  return run.inTurn(profile, async () => {
    const pids = await strandedGateways(run, profile);
    if (pids.length === 0) return false;
    console.info(`[gateway] ${profile}: ending the one from before its folder was moved or made anew`);
    return (await endProcessTrees(() => pids, undefined, { verify: pids })).clean;
  });
}

async function strandedGateways(run: GatewayRun, profile: string): Promise<number[]> {
  if (liveChild(run, profile)) return [];
  const { state, entry } = await lookAtRecordedGateway(run.probe, profile);
  if (state === 'none' || state === 'gone') return ownGatewaysOn(run, profile, getProfilePort(profile));
  // A copy of the folder brings the record, too: there the first one still has it.
  const hasMoved = !!entry.record && !existsSync(join(entry.record.ostrel_home, PID_FILE));
  return state === 'live' && hasMoved ? [entry.pid] : [];
}
