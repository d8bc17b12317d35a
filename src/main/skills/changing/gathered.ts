import { cp, lstat, readdir, readFile } from 'node:fs/promises';
import { dirname, join, parse } from 'node:path';
import { ifAbsent, isTaken } from '../disk.ts';
import type { Move } from './swap.ts';

/** A version's files are written within that time. What is younger was changed since. */
const INSTALLING_MS = 60_000;

/**
 * A skill's folder also gathers what the user or the agent puts there: notes, a table of prices, a form that came with it
 * and was filled in. Copies it to the version that takes its place. Of a file that both have the new one counts, and what
 * was written into the old one stands beside it.
 */
export async function keepGathered(moves: readonly Move[]): Promise<void> {
  for (const { path, staged } of moves)
    if (staged && (await isTaken(path))) await merge(path, staged, (await oldestOfBoth(path, staged)) + INSTALLING_MS);
}

/** When the present version was installed. What else lies there may be much older. */
async function oldestOfBoth(present: string, staged: string): Promise<number> {
  const [old, fresh] = [await lstat(present), await lstat(staged).catch(ifAbsent)];
  if (old.isFile() && fresh?.isFile()) return old.mtimeMs;
  let oldest = Infinity;
  for (const name of old.isDirectory() && fresh?.isDirectory() ? await readdir(present) : [])
    oldest = Math.min(oldest, await oldestOfBoth(join(present, name), join(staged, name)));
  return oldest;
}

async function merge(present: string, staged: string, installedBy: number): Promise<void> {
  if (!(await isTaken(staged))) return cp(present, staged, { recursive: true, verbatimSymlinks: true });
  const [old, fresh] = [await lstat(present), await lstat(staged)];
  if (old.isDirectory() && fresh.isDirectory()) {
    for (const name of await readdir(present)) await merge(join(present, name), join(staged, name), installedBy);
    return;
  }
  if (!old.isFile() || old.mtimeMs <= installedBy) return;
  if (fresh.isFile() && old.size === fresh.size && (await readFile(present)).equals(await readFile(staged))) return;
  await cp(present, join(dirname(staged), await freeName(present, staged)));
}

/** Such as "prices.yours.md", in both folders. */
async function freeName(present: string, staged: string): Promise<string> {
  const { name, ext } = parse(staged);
  for (let count = 1; ; count++) {
    const free = `${name}.yours${count === 1 ? '' : `-${count}`}${ext}`;
    const places = [present, staged].map((file) => join(dirname(file), free));
    if (!(await Promise.all(places.map(isTaken))).includes(true)) return free;
  }
}
