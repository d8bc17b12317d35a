import { isBoxProviderName } from '../../shared/boxes/provider-name.ts';
import type { CronJob } from '../../shared/engine/schedules.ts';
import { listProfileNames } from '../engine-files/index.ts';
import { isBackendUpdateInFlight, updateFlag } from '../engine-state/index.ts';
import { readableBoxModels } from '../model-library/index.ts';
import { localRoad } from './local.ts';
import { jobProvesRoute } from './route.ts';

/**
 * Takes the address out of the jobs that run on a box's model: where the box has been, a stranger may answer. The engine
 * then finds it in the box's row, or says that it is gone. What doesn't succeed is tried again at the next call.
 */
export async function releaseBoxJobs(): Promise<void> {
  // A new version begins with replacing the engine, and its first synchronisation doesn't wait for that.
  const release = await updateFlag.acquireBackendVerificationLease();
  release();
  for (const profile of await listProfileNames()) {
    const road = localRoad(profile);
    const jobs = await road.list(true).catch(() => []); // The page says that they can't be read.
    for (const job of jobs.filter(({ base_url }) => base_url)) {
      const route = boxRoute(job, profile);
      if (!route || isBackendUpdateInFlight()) continue;
      await road.pin(job.id, route).catch((error) => console.warn('[CRON] a job keeps its address:', error.name));
    }
  }
}

function boxRoute(job: CronJob, profile: string) {
  const { provider, model } = job;
  if (!provider || !model) return undefined;
  if (isBoxProviderName(provider)) return { provider, model, baseUrl: '' };
  // The engine itself may have named the route by its address alone.
  const row =
    provider === 'custom' && readableBoxModels(profile).find((it) => jobProvesRoute(job, { ...it, provider }));
  return row ? { provider: row.provider, model, baseUrl: '' } : undefined;
}
