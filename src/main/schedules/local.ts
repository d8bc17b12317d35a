/*
 * Reaches the scheduled jobs of one profile on this computer, by engine commands and by reading
 * the engine's job store. The command road is wrapped so that creating, changing and running also
 * heed a backend update and the runs being followed, which are kept by profile and job id. Reading
 * the store turns runs that were cut off into errors in the result, not in the file. Delivery
 * targets take another way: the profile's dashboard is asked over HTTP.
 */
import { readFile } from 'node:fs/promises';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { whenFree } from '../../platform/files/index.ts';
import { BACKEND_UPDATE_IN_PROGRESS, type CronJob, RUN_CUT_OFF } from '../../shared/engine/schedules.ts';
import { type Dashboards, profileCommandEnv } from '../dashboard/index.ts';
import { loadCommandSecrets, profileArgs, runEngineCommand } from '../engine-files/index.ts';
import { enginePlace, isBackendUpdateInFlight } from '../engine-state/index.ts';
import { pidIsAlive } from '../processes/index.ts';
import { profileHome } from '../profile-paths/index.ts';
import { commandRoad } from './command-road.ts';
import { endRuns, followRun, isEnded, isFollowed, runWork } from './local-runs.ts';
import { jobsIn } from './records.ts';
import type { CronRoad } from './road.ts';

export function localRoad(profile = 'default'): CronRoad {
  const road = commandRoad({
    name: 'Local',
    async run(words, timeoutMs) {
      // Only the second and fourth words matter here: the verb and the job id, which is empty for
      // a command that is too short to have one.
      const [, verb, , jobId = ''] = words;
      await loadCommandSecrets(profile); // which may take long
      // Has to follow the wait above: a run that was ended while the secrets loaded would
      // otherwise still start.
      if (verb === 'run' && isEnded(profile, jobId)) return { ok: false, output: '', error: 'stopped' };
      return runEngineCommand([...profileArgs(profile), ...words], {
        timeoutMs,
        env: profileCommandEnv(profile, ...(verb === 'run' ? runWork(jobId) : [])),
        profile,
      });
    },
    readStore: () => readJobStore(profileHome(profile)),
  });
  // The spread comes first, so the methods after it replace those of the command road; list and
  // pin stay as they are.
  return {
    ...road,
    create: (job) =>
      isBackendUpdateInFlight() ? Promise.reject(new Error(BACKEND_UPDATE_IN_PROGRESS)) : road.create(job),
    async change(action, jobId) {
      // Settled before the removal, as the store may no longer show the job afterwards. Disabled
      // jobs are listed too, since a paused one can still be at work. A run that is already
      // followed saves the listing.
      const runs =
        action === 'remove' &&
        (isFollowed(profile, jobId) || (await road.list(true)).some((job) => job.id === jobId && isAtWork(job)));
      await Promise.all([road.change(action, jobId), runs && endRuns(profile, jobId)]);
    },
    run: (jobId) => followRun(profile, jobId, road.run(jobId)),
  };
}

const isAtWork = ({ latest_execution }: CronJob) => latest_execution?.status === 'running';

/** A run whose process was killed, or that the computer's end cut off, is called "running" until the next one. */
function isCutOff({ latest_execution }: CronJob): boolean {
  const { status, pid, born } = latest_execution ?? {};
  if (status !== 'running' || typeof pid !== 'number') return false;
  // A living pid may have passed to another process after a restart, so the start time decides
  // too. With a clock at 10000 s and 1000 s of uptime, a run born before 8940 is cut off; the 60 s
  // allow for imprecise clocks.
  return !pidIsAlive(pid) || (typeof born === 'number' && born < Date.now() / 1000 - uptime() - 60);
}

/** When such a run began, nobody has noted. */
const CUT_OFF = { latest_execution: null, last_run_at: null, last_status: 'error', last_error: RUN_CUT_OFF };

export async function readJobStore(agentFolder: string): Promise<CronJob[]> {
  const file = join(agentFolder, 'cron', 'jobs.json');
  try {
    const jobs = jobsIn(JSON.parse(await whenFree(() => readFile(file, 'utf8'))));
    return jobs.map((job) => (isCutOff(job) ? { ...job, ...CUT_OFF } : job));
  } catch (error) {
    // A missing store means no jobs. Damaged JSON or a failed read must throw, or it would pass
    // for an empty list.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    console.error('[CRON] Failed to read jobs file:', error);
    throw error;
  }
}

/** Only a running engine knows which messengers it can reach, so the profile's dashboard is started if need be. */
export async function fetchLocalCronDeliveryTargets(dashboards: Dashboards, profile = 'default'): Promise<unknown> {
  const mayStart = () => enginePlace() === 'local' && !isBackendUpdateInFlight();
  let status = await dashboards.getDashboardStatus(profile);
  if (status.supported && !status.running && mayStart()) {
    status = await dashboards.startDashboard(profile, undefined, null, mayStart);
  }
  // Asked again because the place can change during the awaits above.
  if (enginePlace() !== 'local') throw new Error('Local Dashboard connection changed');
  if (!status.running || !status.connection?.token) throw new Error(status.error || 'Local Dashboard is unavailable');
  // A redirect makes the request fail, so the session token isn't carried on to another address.
  const response = await fetch(`${status.connection.baseUrl}/api/cron/delivery-targets`, {
    headers: { 'X-Ostrel-Session-Token': status.connection.token },
    redirect: 'error',
    signal: AbortSignal.timeout(5000),
  });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return response.json();
}
