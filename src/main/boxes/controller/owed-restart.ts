/** A gateway outlives Quorvel, and any server a profile switch: that they still run on older settings is kept on disk. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { removeWhenFree } from '../../../platform/files/index.ts';
import { exists } from '../disk.ts';

const markOf = (profileDir: string) => join(profileDir, '.intranet-restart-owed');

export const isRestartOwed = (profileDir: string) => exists(markOf(profileDir));

export function markRestartOwed(profileDir: string, isOwed: boolean): void {
  try {
    if (isOwed) writeFileSync(markOf(profileDir), '', { mode: 0o600 });
    else removeWhenFree(markOf(profileDir));
  } catch {
    // This run knows without it, and a mark too many costs one restart.
  }
}
