import { access, constants, cp, lstat, readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { textsOf } from '../../../shared/record.ts';
import { ifAbsent } from '../disk.ts';
import type { Move } from './swap.ts';

/**
 * A skill's folder also gathers what the user or the agent puts there: notes, templates, a table of prices. Copies it to
 * the version that takes its place. Of what both have, the new one counts, and what the earlier one `brought` goes with it.
 * Gives what the new one brings.
 */
export async function keepGathered(
  home: string,
  moves: readonly Move[],
  brought?: readonly string[],
): Promise<string[]> {
  const earlier = new Set(textsOf(brought));
  const nameOf = (path: string) => relative(home, path).replaceAll(sep, '/');
  const isGathered = async (path: string) => !earlier.has(nameOf(path)) && (await canBeCopied(path));

  async function merge(present: string, staged: string): Promise<void> {
    const [old, next] = [await lstat(present).catch(ifAbsent), await lstat(staged).catch(ifAbsent)];
    if (old && !next) return cp(present, staged, { recursive: true, verbatimSymlinks: true, filter: isGathered });
    if (!old?.isDirectory() || !next?.isDirectory() || !(await canBeCopied(present))) return;
    for (const name of await readdir(present)) await merge(join(present, name), join(staged, name));
  }

  const brings: string[] = [];
  for (const { path, staged } of moves) {
    if (!staged) continue;
    const entries = (await readdir(staged, { recursive: true, withFileTypes: true }).catch(ifAbsent)) ?? [];
    const files = entries.filter((entry) => !entry.isDirectory()).map(({ parentPath, name }) => join(parentPath, name));
    brings.push(...files.map((file) => nameOf(join(path, relative(staged, file)))));
    await merge(path, staged);
  }
  return brings;
}

/** Neither a socket nor what a container has locked may keep a new version out. On Windows only administrators make links. */
async function canBeCopied(path: string): Promise<boolean> {
  const found = await lstat(path);
  if (found.isSymbolicLink()) return process.platform !== 'win32';
  const { R_OK, X_OK } = constants;
  const isReadable = () =>
    access(path, found.isDirectory() ? R_OK | X_OK : R_OK).then(
      () => true,
      () => false,
    );
  return (found.isDirectory() || found.isFile()) && isReadable();
}
