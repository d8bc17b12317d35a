import { access, constants, cp, lstat, readdir, readFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { fieldsOf, textsOf } from '../../../shared/record.ts';
import type { BundleMarker } from '../../../shared/skills/records.ts';
import { digest } from '../../shared-files/index.ts';
import { ifAbsent } from '../disk.ts';
import type { Move } from './swap.ts';

/**
 * A skill's folder also gathers what the user or the agent puts there: notes, templates, a table of prices. Copies it to
 * the version that takes its place. Of what both have, the new one counts, and what the earlier one brought goes with it;
 * but what was written there since is kept, too, under another name. Gives what the marker is to say of the new one.
 */
export async function keepGathered(
  home: string,
  moves: readonly Move[],
  brought: Pick<BundleMarker, 'files' | 'digests'> = {},
): Promise<Required<Pick<BundleMarker, 'files' | 'digests'>>> {
  const earlier = new Set(textsOf(brought.files));
  const asBrought = fieldsOf(brought.digests);
  const [files, digests]: [string[], Record<string, string>] = [[], {}];
  const now = new Date().toISOString().slice(0, 19).replaceAll(':', '-');
  const nameOf = (path: string) => relative(home, path).replaceAll(sep, '/');
  /**
   * By its user or the agent, since it came, and not as the new version has it. What an earlier version didn't bring is
   * theirs, too.
   */
  async function isRewritten(path: string): Promise<boolean> {
    const name = nameOf(path);
    const mayBe = earlier.has(name) ? !!asBrought[name] : earlier.size > 0;
    if (!mayBe || !(await lstat(path)).isFile() || !(await canBeCopied(path))) return false;
    return ![asBrought[name], digests[name]].includes(digest(await readFile(path)));
  }
  const isGathered = async (path: string) => (earlier.has(nameOf(path)) ? isRewritten(path) : canBeCopied(path));

  async function merge(present: string, staged: string): Promise<void> {
    const [old, next] = [await lstat(present).catch(ifAbsent), await lstat(staged).catch(ifAbsent)];
    if (old && !next) return cp(present, staged, { recursive: true, verbatimSymlinks: true, filter: isGathered });
    // No engine takes a file of such a name for a skill or a program.
    if (old && (await isRewritten(present))) return cp(present, `${staged}.before-${now}`);
    if (!old?.isDirectory() || !next?.isDirectory() || !(await canBeCopied(present))) return;
    for (const name of await readdir(present)) await merge(join(present, name), join(staged, name));
  }

  for (const { path, staged } of moves) {
    if (!staged) continue;
    const entries = (await readdir(staged, { recursive: true, withFileTypes: true }).catch(ifAbsent)) ?? [];
    for (const entry of entries.filter((entry) => !entry.isDirectory())) {
      const file = join(entry.parentPath, entry.name);
      const name = nameOf(join(path, relative(staged, file)));
      files.push(name);
      if (entry.isFile()) digests[name] = digest(await readFile(file));
    }
    await merge(path, staged);
  }
  return { files, digests };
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
