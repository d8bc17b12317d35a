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
    // The work itself is done, or has told why not; what a scanner on Windows still holds goes at the next start.
    await rm(folder, { recursive: true, force: true, maxRetries: 9 }).catch((error) =>
      console.warn('[backup] working files stay for a while:', error.message),
    );
  }
}
