import { cp, lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { ifAbsent, isTaken } from '../disk.ts';
import type { Move } from './swap.ts';

/**
 * A skill's folder also gathers what the user or the agent puts there: notes, templates, a table of prices. Copies it to
 * the version that takes its place; of what both have, the new one counts.
 */
export async function keepGathered(moves: readonly Move[]): Promise<void> {
  for (const { path, staged } of moves) if (staged) await merge(path, staged);
}

async function merge(present: string, staged: string): Promise<void> {
  if (!(await isTaken(staged))) return cp(present, staged, { recursive: true, verbatimSymlinks: true });
  const isFolder = async (path: string) => (await lstat(path).catch(ifAbsent))?.isDirectory() === true;
  if (!(await isFolder(present)) || !(await isFolder(staged))) return;
  for (const name of await readdir(present)) await merge(join(present, name), join(staged, name));
}
