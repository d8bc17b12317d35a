/** A profile's gateway and its private server together: whether they run, and on the right credentials. */
import { gatewayNeedsRelayRestart, givenRelayTokenIsStale, type RuntimeCredentialIdentity } from '../cloud/index.ts';
import { gatewayIdentityEnvironment } from './environment.ts';
import { planAgainstLiveIdentity } from './identity-change.ts';
import { gatewayOwnerRuntimeIdentity } from './ownership/owner.ts';
import { isGatewayRunning } from './ownership/vacancy.ts';
import { type GatewayRun, isChildProcessAlive } from './run.ts';

export async function isManagedRuntimeRunning(run: GatewayRun, profile: string): Promise<boolean> {
  return (
    run.privateServerClients.get(profile)?.hasActiveLifecycle() ||
    isChildProcessAlive(run.privateServerByProfile.get(profile)?.proc) ||
    isGatewayRunning(run, profile)
  );
}

/** What the profile's gateway was given, as far as this run or its owner record can tell. */
const gatewayRuntimeIdentity = (run: GatewayRun, profile: string) =>
  run.gatewayProcesses.get(profile)?.runtimeIdentity ?? gatewayOwnerRuntimeIdentity(profile);

/** True when one of the two is known to run with other credentials than it would get now. */
export async function managedRuntimeNeedsRelayRestart(run: GatewayRun, profile: string): Promise<boolean> {
  const gatewayRuns = await isGatewayRunning(run, profile);
  const wanted = wantedIdentity(profile);
  const differs = (live?: RuntimeCredentialIdentity) =>
    live !== undefined && (!wanted || planAgainstLiveIdentity(wanted, live).changed);
  if (gatewayRuns && (differs(gatewayRuntimeIdentity(run, profile)) || gatewayNeedsRelayRestart(profile))) return true;

  const client = run.privateServerClients.get(profile);
  if (client?.hasActiveLifecycle() && client.needsRelayRestart()) return true;
  const server = run.privateServerByProfile.get(profile);
  if (!server || !isChildProcessAlive(server.proc)) return false;
  return differs(server.runtimeIdentity) || givenRelayTokenIsStale(server.givenRelayToken);
}

function wantedIdentity(profile: string): RuntimeCredentialIdentity | undefined {
  try {
    return gatewayIdentityEnvironment(profile).runtimeIdentity;
  } catch {
    return undefined; // no credentials can be given now, so the ones it has are out of date
  }
}
