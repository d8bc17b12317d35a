/*
 * Searches the given data roots for recorded gateways and has those ended that are proved live and
 * without a living owner. Each root yields one finding for its own folder and one for each profile
 * folder in it, all examined at the same time. Targets go to endProcessTrees together, and the
 * other findings are only counted for the log and the result. Doubt and failed reads count as
 * survivors, so the caller hears of a gateway that may still be running.
 */
import { lstat, readdir, readFile, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { whenFree } from '../../platform/files/index.ts';
import { endProcessTrees } from '../processes/index.ts';
import { isMissing } from '../roots/index.ts';
import { livingOwnerRefusal } from './ownership/owner.ts';
import { gatewayState } from './ownership/recorded-gateway.ts';
import { NOT_STARTED_YET, readGatewayOwnerSidecar, SIDECAR_FILE } from './records/owner-sidecar.ts';
import { PID_FILE, parseGatewayPidText, sameOwnershipPath } from './records/pid-record.ts';
import type { GatewayRun } from './run.ts';

interface Home {
  profile: string;
  folder: string;
}

/**
 * The question stays beside the pid because the process can end, and its number pass to another,
 * between the search and the signal.
 */
interface Target {
  pid: number;
  /** Whether the pid is still the recorded gateway's. */
  isStillThere(): Promise<boolean>;
}

/** "unverified": there may be a gateway that can't be proved to be one. */
type Finding = Target | 'nothing' | 'stale' | 'unverified';

/**
 * Ends the gateways that earlier runs left under other data roots, where they would hold the ports and go on with
 * another account's credentials. Their records stay, for their own root to clear.
 */
export async function stopGatewaysOfOtherRoots(
  run: GatewayRun,
  roots: readonly string[],
  graceMs = 5000,
): Promise<{ signalled: number; survivors: number }> {
  const findings = (await Promise.all(roots.map((root) => examineRoot(run, root)))).flat();
  const count = (kind: Finding) => findings.filter((finding) => finding === kind).length;
  // Keyed by pid, so two homes that lead to the same process make one target, ended once and
  // counted once in targets.size.
  const targets = new Map(findings.filter((it) => typeof it === 'object').map((target) => [target.pid, target]));

  let signalled = 0;
  // Asked again just before ending a process; a pid that is not a target, or whose gateway has
  // gone meanwhile, gets no and adds nothing to the count.
  async function stillMeant(pid: number): Promise<boolean> {
    const meant = (await targets.get(pid)?.isStillThere()) ?? false;
    if (meant) signalled += 1;
    return meant;
  }
  const options = { graceMs: Math.max(0, graceMs), stillMeant };
  const { clean } = await endProcessTrees(() => [...targets.keys()], undefined, options);

  // An unclean end counts all targets as survivors, since it isn't known here which are left: 1
  // unverified and 3 targets give 1 when clean and 4 when not.
  const [stale, survivors] = [count('stale'), count('unverified') + (clean ? 0 : targets.size)];
  if (stale > 0) console.warn('[data-roots] Stale gateway records ignored', { stale });
  if (survivors > 0) console.warn('[data-roots] Gateway cleanup unverified', { unverified: survivors });
  return { signalled, survivors };
}

async function examineRoot(run: GatewayRun, root: string): Promise<Finding[]> {
  // A missing pid file or profiles folder is the normal case of no gateway; other errors leave the
  // question open.
  const unreadable = (error: unknown): Finding => (isMissing(error) ? 'nothing' : 'unverified');
  const examine = (home: Home) => examineHome(run, home).catch(unreadable);
  const profiles = join(root, 'profiles');
  const named = await readdir(profiles, { withFileTypes: true }).then(
    (entries) =>
      entries
        .filter((entry) => !entry.isFile() && !entry.name.startsWith('.'))
        .map(({ name }) => examine({ profile: name, folder: join(profiles, name) })),
    (error) => [unreadable(error)],
  );
  return Promise.all([examine({ profile: 'default', folder: root }), ...named]);
}

async function examineHome({ probe }: GatewayRun, { profile, folder }: Home): Promise<Finding> {
  const path = join(folder, PID_FILE);
  // lstat doesn't follow links, so a link in place of the record is never read. A missing file
  // throws here and becomes 'nothing' in examineRoot.
  if (!(await lstat(path)).isFile()) return 'unverified';
  const record = parseGatewayPidText(path, await whenFree(() => readFile(path, 'utf8')))?.record;
  // A folder copied from elsewhere brings along a record that names its old home; that one says
  // nothing about a gateway here.
  if (!record || !(await sameGatewayDirectory(record.ostrel_home, folder))) return 'stale';

  const { pid, start_time } = record;
  const look = () => gatewayState(probe, profile, pid, start_time);
  const state = await look();
  if (state === 'unknown') return 'unverified';
  // Here the recorded gateway is over. If its pid isn't dead as well, the number may be in use
  // again, so the record is reported as stale.
  if (state === 'gone') return (await probe.getProcessStartIdentity(pid)) === 'dead' ? 'nothing' : 'stale';

  // An instance with another user-data folder may be at work in that root.
  const { sidecar } = readGatewayOwnerSidecar(join(folder, SIDECAR_FILE));
  // A sidecar about another gateway is disregarded, while a reservation still speaks for the run
  // that made it.
  const isMeant = sidecar && [pid, NOT_STARTED_YET.pid].includes(sidecar.gatewayPid);
  const owner = isMeant && (await livingOwnerRefusal(probe, sidecar));
  if (owner) return owner === 'owner-alive' ? 'nothing' : 'unverified';
  return { pid, isStillThere: async () => (await look()) === 'live' };
}

/**
 * Links are resolved on both sides, so one folder reached by two paths compares as equal.
 */
async function sameGatewayDirectory(one: string, other: string): Promise<boolean> {
  const real = (path: string) => realpath(path).catch(() => path); // what isn't there is compared as it is named
  return sameOwnershipPath(await real(one), await real(other));
}
