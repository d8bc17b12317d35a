import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { backupsFolder, removeBackupLeftovers } from './leftovers.ts';

/** Lends `work` a folder beside the backups, and removes it afterwards: what lies there holds keys. */
export async function inWorkFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  await mkdir(backupsFolder(), { recursive: true, mode: 0o700 });
  await removeBackupLeftovers();
  const folder = await mkdtemp(join(backupsFolder(), `.work-${process.pid}-`));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
