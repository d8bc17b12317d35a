import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { removeWhenFree, textWhenFree } from '../../platform/files/index.ts';
import { listOf } from '../../shared/record.ts';
import { listProfileNames, profileArgs, runEngineCommand } from '../engine-files/index.ts';
import { profileHome } from '../profile-paths/index.ts';
import { resumeJobs } from '../schedules/index.ts';
import { BROUGHT_JOBS } from './contents/names.ts';
import { refusal } from './outcome.ts';

/** Schedules that were due since the backup was made arrive paused. Answers the names of those that stay so. Never rejects. */
export async function resumeBroughtJobs(folder: string, run: Parameters<typeof resumeJobs>[2]): Promise<string[]> {
  const file = join(folder, BROUGHT_JOBS);
  if (!existsSync(file)) return [];
  try {
    const names = await resumeJobs(listOf(JSON.parse(textWhenFree(file))).map(String), folder, run);
    removeWhenFree(file);
    return names;
  } catch (error) {
    console.warn('[backup] schedules stay paused:', (error as Error).message);
    return [];
  }
}

export const resumeBroughtJobsOf = (profile: string): Promise<string[]> =>
  resumeBroughtJobs(profileHome(profile), (words, timeoutMs) =>
    runEngineCommand([...profileArgs(profile), ...words], { timeoutMs }),
  );

/** After an import during which Quorvel was killed: the engine finishes it all the same. Never rejects. */
export async function resumeLeftJobs(): Promise<void> {
  if (refusal()) return;
  for (const profile of await listProfileNames().catch(() => [])) await resumeBroughtJobsOf(profile);
}
