/**
 * The installer leaves the engine that it replaced beside the new one, as `ostrel-agent.old`. It goes only when the
 * new one has its stamp, and comes back when that one doesn't earn it. Every change here is one rename, so whenever
 * the application is killed, the next start finds a state that it can settle.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, lstatSync, readlinkSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { moveInPlace, moveWhenFree } from '../../../platform/files/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { discardEngine } from './discard.ts';
import { readInstalledBackendRef } from './stamp.ts';

const MOST_LINKS = 8;

/** Where the program really lies: another data root only links to it, and in mid-exchange that link leads nowhere. */
function programFolder(): string {
  let path = enginePaths.OSTREL_REPO;
  for (let links = 0; links < MOST_LINKS && lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink(); links++)
    path = resolve(dirname(path), readlinkSync(path));
  return path;
}

const previous = () => `${programFolder()}.old`;
const retiredName = () => `${programFolder()}.retired-${randomBytes(4).toString('hex')}`;

/** An engine is in place that was never seen to start, and the one before it still waits. */
export const replacementUnproved = () =>
  existsSync(previous()) && existsSync(programFolder()) && readInstalledBackendRef() === null;

/** For an installer that ended between its two renames. */
export async function putBackMissingEngine(): Promise<void> {
  const [from, to] = [previous(), programFolder()];
  if (existsSync(to) || !existsSync(from)) return;
  try {
    moveInPlace(from, to); // before the first wait: others look for the engine then
  } catch {
    await moveWhenFree(from, to);
  }
}

/** Lets the engine in place give way to the one before it. */
export async function putBackPreviousEngine(): Promise<void> {
  if (!existsSync(previous())) return;
  if (existsSync(programFolder())) await moveWhenFree(programFolder(), retiredName());
  await putBackMissingEngine();
}

/**
 * Clears away the engines that nobody will go back to. Gives the folder with the user's own files, if there were any.
 * Never fails: what is left today is tried again the next time.
 */
export async function discardReplacedEngines(): Promise<string | undefined> {
  let keptAt: string | undefined;
  try {
    const program = programFolder();
    // Renamed first: one that is half deleted must never be put back.
    if (readInstalledBackendRef() !== null && existsSync(previous())) await moveWhenFree(previous(), retiredName());
    const names = await readdir(dirname(program));
    for (const name of names.filter((name) => name.startsWith(`${basename(program)}.retired-`)))
      keptAt = (await discardEngine(join(dirname(program), name), program)) ?? keptAt;
  } catch (error) {
    console.warn('[engine] a replaced engine could not be cleared away:', error);
  }
  return keptAt;
}
