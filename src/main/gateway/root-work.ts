import { isRemoteMode } from '../engine-state/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { getApiUrl, localApiUrl } from './api-address.ts';
import { askGatewayActivity } from './ask-activity.ts';
import { inspectGatewayOwnership } from './ownership/inspect.ts';
import { claimGatewayOwnership, hasGatewayRecords, isGatewayRunning } from './ownership/vacancy.ts';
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
    const answers = await Promise.all(
      profiles.map((profile) => isAtWork(run, profile, { repliesOnly, expected: !!target })),
    );
    return answers.includes(true);
  } catch (cause) {
    throw new Error('gateway-activity-unavailable', { cause });
  }
}

/** Whether the profile's gateway is at work. One that outlived the last run answers only once this run has adopted it. */
export async function isGatewayAtWork(run: GatewayRun, profile: string): Promise<boolean> {
  // Whoever restarts it asks this once more, just before the stop.
  const isStarting = () => run.gatewayStartByProfile.has(profile);
  if (!(await isGatewayRunning(run, profile))) return isStarting();
  await claimGatewayOwnership(run, profile);
  return isAtWork(run, profile, { alone: true, isPending: isStarting });
}

interface Question {
  repliesOnly?: boolean;
  /** The caller counts on a gateway. */
  expected?: boolean;
  /** Without the private server. */
  alone?: boolean;
  isPending?(): boolean;
}

async function isAtWork(
  run: GatewayRun,
  profile: string,
  { repliesOnly = false, expected = false, alone = false, isPending = () => isStartPending(run, profile) }: Question,
): Promise<boolean> {
  if (isPending()) return true;
  const client = alone ? undefined : run.privateServerClients.get(profile);
  if (await client?.hasObservedActivity()) return true;
  if (!alone && !client && run.privateServerByProfile.has(profile))
    throw new Error('a private server that nobody can ask');
  const hasTrace = run.appStartedProfiles.has(profile) || hasGatewayRecords(profile);
  if (!hasTrace && expected && !client) throw new Error('no gateway');
  // A private server alone, or the records that a gateway left when the machine went down, have nobody to ask.
  if (!hasTrace || !(await isGatewayRunning(run, profile))) return isPending();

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
  const busy = await askGatewayActivity(run, profile, address, before.pid, repliesOnly);
  const isSame = (await prove()).raw === before.raw && getApiUrl(profile, { readOnly: true }) === address;
  if (!isSame || isPending()) throw new Error('replaced meanwhile');
  return busy;
}
