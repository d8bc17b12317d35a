import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pidIsAlive } from '../processes/index.ts';
import { enginePaths } from '../profile-paths/index.ts';

const LEFTOVER = /^\.work-(\d+)-/;

/** Not in a profile's folder, which its deletion takes along. */
export const backupsFolder = () => join(enginePaths.OSTREL_HOME, 'backups');

/** Lends `work` a folder beside the backups, and removes it afterwards: what lies there holds keys. */
export async function inWorkFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  await mkdir(backupsFolder(), { recursive: true, mode: 0o700 });
  await removeLeftovers();
  const folder = await mkdtemp(join(backupsFolder(), `.work-${process.pid}-`));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function removeLeftovers(): Promise<void> {
  for (const name of await readdir(backupsFolder())) {
    const pid = Number(LEFTOVER.exec(name)?.[1]);
    if (pid && !pidIsAlive(pid)) await rm(join(backupsFolder(), name), { recursive: true, force: true });
  }
}
