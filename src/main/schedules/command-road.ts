import type { CronJob } from '../../shared/engine/schedules.ts';
import { COMMAND_LIMIT_MS, type EngineCommandResult } from '../engine-files/index.ts';
import { classifyCronRunOutput, parseCronListOutput } from './command-output.ts';
import type { CronRoad } from './road.ts';
import { jobProvesRoute, routeArgs } from './route.ts';

interface CronCommandLine {
  /** Names the road in a failure. */
  name: 'Local' | 'SSH';
  /** Runs the engine's command line for the profile; a limit of 0 is none. */
  run(words: string[], timeoutMs: number): Promise<EngineCommandResult>;
  /** Where the store can be read, no command is started for a list. */
  readStore?(): Promise<CronJob[]>;
}

/** Texts stand behind "=" or "--", so that none is read as an option. */
export function commandRoad({ name: road, run, readStore }: CronCommandLine): CronRoad {
  async function cron(words: string[], timeoutMs = COMMAND_LIMIT_MS): Promise<string> {
    const { ok, output, error } = await run(['cron', ...words], timeoutMs);
    if (!ok) throw new Error(error || `${road} cron ${words[0]} failed`);
    return output;
  }

  const list = async (all: boolean) =>
    readStore?.() ?? parseCronListOutput(await cron(all ? ['list', '--all'] : ['list']));

  return {
    list,
    async create({ schedule, prompt, name, deliver, route }) {
      const options = [name && `--name=${name}`, deliver && `--deliver=${deliver}`].flatMap((word) => word || []);
      await cron(['create', ...options, ...routeArgs(route), '--', schedule, ...(prompt ? [prompt] : [])]);
    },
    async pin(jobId, route) {
      await cron(['edit', ...routeArgs(route), '--', jobId]);
      const stored = (await list(true)).find(({ id }) => id === jobId);
      if (!jobProvesRoute(stored, route)) throw new Error(`${road} cron route readback did not match.`);
    },
    change: async (action, jobId) => void (await cron([action, '--', jobId])),
    run: async (jobId) => classifyCronRunOutput(await cron(['run', '--', jobId], 0)),
  };
}
