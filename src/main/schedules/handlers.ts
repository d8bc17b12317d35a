/*
 * Answers the schedule requests of the user interface for three connections: local, HTTP and SSH.
 * `handlersOn` builds the same set of handlers for each, given a way to get a road and a way to
 * read delivery targets. A handler gets its road anew at every call, then passes the work on to
 * it. Failures of changes come back as results, while those of the two lists reject.
 */
import type { scheduleChannels } from '../../bridge/channels/schedules.ts';
import type { Handlers, Served } from '../../bridge/index.ts';
import type { CronResult } from '../../shared/engine/schedules.ts';
import type { Dashboards } from '../dashboard/index.ts';
import { httpTarget, remoteRequestJson } from '../remote/index.ts';
import { type AskEngine, httpRoad } from './http-road.ts';
import { fetchLocalCronDeliveryTargets, localRoad } from './local.ts';
import { targetsIn } from './records.ts';
import type { CronRoad } from './road.ts';
import { sshRoad, throughTunnel } from './ssh.ts';

export function createScheduleHandlers({ dashboards }: { dashboards: Dashboards }) {
  /** Bound to the connection of this moment: a second request never goes to another engine than the first. */
  function overHttp(profile?: string): AskEngine {
    // Resolved once per handler call, so a changed connection takes effect with the next request.
    const target = httpTarget(profile);
    return (path, options) => remoteRequestJson(target, path, options);
  }

  return {
    local: handlersOn(localRoad, (profile) => fetchLocalCronDeliveryTargets(dashboards, profile)),
    http: handlersOn(
      (profile) => httpRoad(overHttp(profile)),
      (profile) => overHttp(profile)('/api/cron/delivery-targets'),
    ),
    ssh: handlersOn(sshRoad, (profile) => throughTunnel(profile)('/api/cron/delivery-targets')),
  } satisfies Served<typeof scheduleChannels>;
}

/** Lists reject; changes answer why they failed. */
function handlersOn(
  roadOf: (profile?: string) => CronRoad | Promise<CronRoad>,
  readTargets: (profile?: string) => Promise<unknown>,
) {
  // `act` is called inside the `try`, so an error thrown before any promise exists is caught as
  // well.
  async function attempt(act: () => Promise<CronResult> | Promise<void>): Promise<CronResult> {
    try {
      // Creating, pinning and changing return nothing, which counts as success. A run returns its
      // own result, which may be a failure and passes through unchanged.
      return (await act()) ?? { success: true };
    } catch (error) {
      // The message is all that crosses over; an error's code and cause stay behind. What the user
      // must learn has to be in the message.
      return { success: false, error: (error as Error).message };
    }
  }
  // An empty id stops here, before a road is asked for. Over HTTP it would otherwise address
  // `/api/jobs/` and no single job.
  const onJob = async (jobId: string, act: Parameters<typeof attempt>[0]) =>
    jobId ? attempt(act) : { success: false, error: 'Missing job ID' };

  // The filter applies on top of the road's own answer: with `all` false, a disabled job is left
  // out even if the road returned it.
  return {
    'list-cron-jobs': async (all = true, profile) =>
      (await (await roadOf(profile)).list(all)).filter((job) => all || job.enabled),
    'list-cron-delivery-targets': async (profile) => targetsIn(await readTargets(profile)),
    'create-cron-job': (schedule, prompt, name, deliver, profile, route) =>
      attempt(async () => (await roadOf(profile)).create({ schedule, prompt, name, deliver, route })),
    'pin-cron-job-model': (id, route, profile) => onJob(id, async () => (await roadOf(profile)).pin(id, route)),
    'remove-cron-job': (id, profile) => onJob(id, async () => (await roadOf(profile)).change('remove', id)),
    'pause-cron-job': (id, profile) => onJob(id, async () => (await roadOf(profile)).change('pause', id)),
    'resume-cron-job': (id, profile) => onJob(id, async () => (await roadOf(profile)).change('resume', id)),
    'trigger-cron-job': (id, profile) => onJob(id, async () => (await roadOf(profile)).run(id)),
  } satisfies Handlers<typeof scheduleChannels>;
}
