import { existsSync } from 'node:fs';
import { cp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { MaintenanceFailure } from '../../bridge/channels/install.ts';
import { engineEnvironment, runEngineCommand } from '../engine-files/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { createFilledProfile } from '../profiles/index.ts';
import { adoptBoxRecord } from './box-record.ts';
import { resumeBroughtJobs } from './brought-jobs.ts';
import { failed, LONG } from './outcome.ts';

/** Pasted files, which all profiles of a data root share. */
const STAGING = 'desktop-staging';
/** What the engine keeps of the empty folder that it imported into. */
const TRACES = ['backups', '.backups.lock'];

/**
 * Makes the profile from the engine's archive of it. It appears whole or, after a failure or a kill, not at all. `paused`
 * gets the schedules for which there is no time any more.
 */
export async function addAgent(
  profile: string,
  archive: string,
  paused: string[],
): Promise<MaintenanceFailure | undefined> {
  const created = await createFilledProfile(profile, async (folder) => {
    // To the engine the folder is a data root of its own.
    const env = { ...engineEnvironment(), OSTREL_HOME: folder };
    const { ok, error } = await runEngineCommand(['import', archive], { ...LONG, env });
    if (!ok) throw new Error(error);
    const run = (words: string[], timeoutMs: number) => runEngineCommand(words, { timeoutMs, env });
    paused.push(...(await resumeBroughtJobs(folder, run)));
    const pasted = join(folder, STAGING);
    if (existsSync(pasted)) await cp(pasted, join(enginePaths.OSTREL_HOME, STAGING), { recursive: true, force: false });
    for (const name of [STAGING, ...TRACES]) await rm(join(folder, name), { recursive: true, force: true });
  });
  if (!created.success) return failed('command-failed', created.error);
  adoptBoxRecord(profile);
  return undefined;
}
