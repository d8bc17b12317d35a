import { stopTasksOf } from '../boards/index.ts';
import { endRootWork } from '../dashboard/index.ts';
import { endRuns } from '../schedules/index.ts';

/** Ends the commands that an agent has at work. Its pages hear that runs and tasks were stopped, not that they failed. */
export async function endWorkOf(agent: string): Promise<{ clean: boolean }> {
  await Promise.all([stopTasksOf(agent), endRuns(agent)]);
  return endRootWork(agent);
}
