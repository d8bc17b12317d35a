import type { CronJob } from '../../shared/engine/schedules.ts';
import { fieldsOf, listOf } from '../../shared/record.ts';
import type { EngineCommandResult } from '../engine-files/index.ts';
import { commandRoad } from './command-road.ts';
import { readJobStore } from './local.ts';
import { jobsIn } from './records.ts';

const isOverdue = ({ state, next_run_at }: CronJob) =>
  state === 'active' && Date.parse(next_run_at ?? '') <= Date.now();

/** Each takes the engine half a second, while the agent is held: a stranger's backup could have thousands. */
const MOST_RESUMED = 200;

/**
 * A gateway runs at its start all that was due since: after an import that would be last week's reports and reminders.
 * Pauses these jobs in the engine's store; answers their ids, and the store as it was if there are none.
 */
export function pauseOverdueJobs(store: Buffer): { store: Buffer; ids: string[] } {
  try {
    const content = JSON.parse(store.toString('utf8'));
    const ids = jobsIn(content)
      .filter(isOverdue)
      .map(({ id }) => id);
    if (ids.length === 0) return { store, ids };
    const overdue = new Set(ids);
    for (const job of listOf(Array.isArray(content) ? content : content.jobs)) {
      if (overdue.has(String(fieldsOf(job).id)))
        Object.assign(job as object, { enabled: false, state: 'paused', next_run_at: null });
    }
    return { store: Buffer.from(JSON.stringify(content, undefined, 2)), ids };
  } catch {
    return { store, ids: [] }; // No engine can read it either.
  }
}

/** Has the engine plan these jobs anew. Those that have no other time stay paused; answers their names. Never rejects. */
export async function resumeJobs(
  ids: readonly string[],
  agentFolder: string,
  run: (words: string[], timeoutMs: number) => Promise<EngineCommandResult>,
): Promise<string[]> {
  const road = commandRoad({ name: 'Local', run, readStore: () => readJobStore(agentFolder) });
  // An engine may refuse it for a time that has passed; the other jobs are planned all the same.
  const change = (action: 'pause' | 'resume', id: string) => road.change(action, id).catch(() => {});
  for (const id of ids.slice(0, MOST_RESUMED)) await change('resume', id);
  const planned = await road.list(true).catch(() => []);
  const brought = new Set(ids);
  const left = planned.filter((job) => brought.has(job.id) && (job.state === 'paused' || isOverdue(job)));
  for (const { id } of left.filter(isOverdue)) await change('pause', id);
  return left.map(({ name }) => name);
}
