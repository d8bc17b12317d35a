/** The browsers that the agent drives keep their data in a root's "chrome-debug" folders, and must end with the root. */
import { lstatSync, realpathSync } from 'node:fs';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { isMissing } from '../../../roots/index.ts';
import { foldersIn } from '../../other-roots.ts';
import { nativeBrowserOps } from './machine.ts';
import { type BrowserProcessOps, type BrowserRetirementResult, stopOwnedBrowserSnapshot } from './stop.ts';

const NOTHING: BrowserRetirementResult = { clean: true, matched: 0, signalled: [], survivors: [], unverified: 0 };

function isBelow(root: string, path: string): boolean {
  const way = relative(root, path);
  return way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Never rejects. What can't be proved to be one of these browsers gets no signal, and counts as unverified. */
export async function stopOwnedDebugBrowsers(
  roots: readonly string[],
  ops?: BrowserProcessOps,
): Promise<BrowserRetirementResult> {
  const realRoots: string[] = [];
  const folders = new Set<string>();
  let unresolved = 0;
  for (const given of roots) {
    try {
      const real = realpathSync(given);
      realRoots.push(real);
      const add = (home: string) => {
        for (const root of [real, resolve(given)]) folders.add(join(root, relative(real, home), 'chrome-debug'));
      };
      add(real);
      for (const profile of foldersIn(join(real, 'profiles'))) add(profile);
    } catch (error) {
      if (!isMissing(error)) unresolved += 1;
    }
  }

  function canonicalize(folder: string): string | null {
    try {
      if (!isAbsolute(folder) || lstatSync(resolve(folder)).isSymbolicLink()) return null;
      const real = realpathSync(folder);
      return realRoots.some((root) => isBelow(root, real)) ? real : null;
    } catch {
      return null; // not there, or not to be looked at
    }
  }

  // A browser makes its folder first of all; where there is none, nobody needs to list the machine's processes.
  const all = [...folders];
  const result = all.some(mayExist)
    ? await stopOwnedBrowserSnapshot(all, ops ?? nativeBrowserOps(all), { platform: process.platform, canonicalize })
    : NOTHING;
  return { ...result, clean: result.clean && unresolved === 0, unverified: result.unverified + unresolved };
}

function mayExist(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return true; // a failed question is no "no"
  }
}
