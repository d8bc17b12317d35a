import { isRemoteMode } from '../engine-state/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { readApiGatewayActivity } from './api-activity.ts';
import { getApiAuthHeaders, getApiUrl, localApiUrl } from './api-address.ts';
import { inspectGatewayOwnership } from './ownership/inspect.ts';
import { hasGatewayRecords, isGatewayRunning } from './ownership/vacancy.ts';
import { getExistingProfilePort } from './ports.ts';
import { isStartPending, listRootRetirementGatewayProfiles } from './profiles.ts';
import { readPidFileEntry } from './records/pid-record.ts';
import type { GatewayRun } from './run.ts';

/** Whether a gateway of this data root is at work; with `target`, that profile's. Rejects for every doubt. */
export async function hasActiveRootGatewayWork(
  run: GatewayRun,
  repliesOnly = false,
  target?: string,
): Promise<boolean> {
  try {
    if (isRemoteMode()) throw new Error('the engine runs elsewhere');
    const profiles = target ? [profileOrActive(target)] : listRootRetirementGatewayProfiles(run);
    const answers = await Promise.all(profiles.map((profile) => isAtWork(run, profile, repliesOnly, !!target)));
    return answers.includes(true);
  } catch (cause) {
    throw new Error('gateway-activity-unavailable', { cause });
  }
}

async function isAtWork(run: GatewayRun, profile: string, repliesOnly: boolean, expected: boolean): Promise<boolean> {
  if (isStartPending(run, profile)) return true;
  const client = run.privateServerClients.get(profile);
  if (await client?.hasObservedActivity()) return true;
  if (!client && run.privateServerByProfile.has(profile)) throw new Error('a private server that nobody can ask');
  const hasTrace = run.appStartedProfiles.has(profile) || hasGatewayRecords(profile);
  if (!hasTrace && expected && !client) throw new Error('no gateway');
  // A private server alone, or the records that a gateway left when the machine went down, have nobody to ask.
  if (!hasTrace || !(await isGatewayRunning(run, profile))) return isStartPending(run, profile);

  // Between two proofs: a gateway that was replaced meanwhile is never reported on.
  const port = getExistingProfilePort(profile);
  const prove = async () => {
    const { controllable, pid } = await run.inTurn(profile, () => inspectGatewayOwnership(run, profile, { port }));
    const entry = readPidFileEntry(profile);
    if (!controllable || !entry || entry.pid !== pid) throw new Error('not proved to be ours');
    return entry;
  };
  const before = await prove();
  const address = localApiUrl(port);
  const busy = await readApiGatewayActivity(address, getApiAuthHeaders(profile), before.pid, fetch, repliesOnly);
  const isSame = (await prove()).raw === before.raw && getApiUrl(profile, { readOnly: true }) === address;
  if (!isSame || isStartPending(run, profile)) throw new Error('replaced meanwhile');
  return busy;
}
