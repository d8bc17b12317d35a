import type { CronResult } from '../../shared/engine/schedules.ts';
import { endRootWork } from '../dashboard/index.ts';

const WORK = 'schedules';

/** Names an immediate run, which is a process of its own: it is found again after a restart of the application. */
export const runWork = (jobId: string) => [WORK, jobId];

/** Those that this application waits for. */
const runs = new Set<{ profile: string; jobId: string; isEnded: boolean }>();

/** Whoever has a run ended isn't told that it failed. */
export async function followRun(profile: string, jobId: string, work: Promise<CronResult>): Promise<CronResult> {
  const run = { profile, jobId, isEnded: false };
  runs.add(run);
  const result = await work
    .catch((error: Error): CronResult => ({ success: false, error: error.message }))
    .finally(() => runs.delete(run));
  return run.isEnded && !result.success ? { success: false, outcome: 'stopped' } : result;
}

/** Whether it was ended before it had begun. */
export const isEnded = (profile: string, jobId: string) =>
  [...runs].some((run) => run.profile === profile && run.jobId === jobId && run.isEnded);

export const isFollowed = (profile: string, jobId: string) =>
  [...runs].some((run) => run.profile === profile && run.jobId === jobId);

/** Ends the profile's immediate runs, or only those of one job. What the gateway runs ends with the gateway. */
export async function endRuns(profile: string, jobId?: string): Promise<boolean> {
  for (const run of runs) {
    if (run.profile === profile && (!jobId || run.jobId === jobId)) run.isEnded = true;
  }
  return (await endRootWork(profile, ...(jobId ? runWork(jobId) : [WORK]))).clean;
}
