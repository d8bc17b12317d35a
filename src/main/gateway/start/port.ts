import type { GatewayOwnershipCode } from '../../../shared/engine/gateway.ts';
import { whoHolds } from '../ownership/port-holder.ts';
import { portsForStart, writePort } from '../ports.ts';
import type { GatewayRun } from '../run.ts';

/**
 * Chooses where the profile's gateway will listen, and passes over what other programs hold. A code refuses: a gateway of
 * this profile may be on its way up.
 */
export async function settlePort(run: GatewayRun, profile: string): Promise<GatewayOwnershipCode | undefined> {
  for (const port of portsForStart(profile)) {
    const holder = await whoHolds(run, profile, port);
    if (holder === 'nobody') return void writePort(profile, port);
    if (holder === 'unknown') return 'probe-timeout';
    if (holder === 'ours') break;
  }
  return 'port-owner-mismatch';
}
