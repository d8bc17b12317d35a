import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pidIsAlive } from '../processes/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { removeUnfinishedProfiles } from '../profiles/index.ts';

const LEFTOVER = /^\.work-(\d+)-/;

/** Not in a profile's folder, which its deletion takes along. */
export const backupsFolder = () => join(enginePaths.OSTREL_HOME, 'backups');

/** What a backup or an import that was killed has left holds keys, and may have gigabytes. */
export async function removeBackupLeftovers(): Promise<void> {
  const names = await readdir(backupsFolder()).catch(() => []); // there may be no backup yet
  for (const name of names) {
    const pid = Number(LEFTOVER.exec(name)?.[1]);
    if (pid && !pidIsAlive(pid)) await rm(join(backupsFolder(), name), { recursive: true, force: true });
  }
  removeUnfinishedProfiles();
}
