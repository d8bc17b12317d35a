import type { CronJob } from '../../shared/engine/schedules.ts';
import type { EngineCommandResult } from '../engine-files/index.ts';
import { commandRoad } from './command-road.ts';
import { readJobStore } from './local.ts';
import type { CronRoad } from './road.ts';

const isOverdue = ({ state, next_run_at }: CronJob) =>
  state === 'active' && Date.parse(next_run_at ?? '') <= Date.now();

/**
 * A gateway runs at its start all that was due since: after an import that would be last week's reports and reminders.
 * Has the engine plan these jobs anew. Those that have no other time stay paused; answers their names. Never rejects.
 */
export async function planOverdueJobs(
  agentFolder: string,
  run: (words: string[], timeoutMs: number) => Promise<EngineCommandResult>,
): Promise<string[]> {
  const road = commandRoad({ name: 'Local', run, readStore: () => readJobStore(agentFolder) });
  try {
    return await planAnew(road);
  } catch (error) {
    console.warn('[CRON] overdue jobs are not planned anew:', error);
    return [];
  }
}

async function planAnew(road: CronRoad): Promise<string[]> {
  const ids = (await road.list(true)).filter(isOverdue).map(({ id }) => id);
  for (const id of ids) {
    await road.change('pause', id);
    await road.change('resume', id).catch(() => {}); // An engine may refuse it for a time that has passed.
  }
  const planned = ids.length > 0 ? await road.list(true) : [];
  const left = planned.filter((job) => ids.includes(job.id) && (job.state === 'paused' || isOverdue(job)));
  for (const { id } of left.filter(isOverdue)) await road.change('pause', id);
  return left.map(({ name }) => name);
}
