/**
 * Exchanges parts of a profile so that, whenever the process dies, the next one finds all old or all new. A journal
 * comes first; what is replaced waits beside it; the marker comes last; and with the journal goes the way back.
 */
import { mkdir, rmdir } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { moveWhenFree, removeWhenFree } from '../../../platform/files/index.ts';
import { unsafeArchivePath } from '../../archives/index.ts';
import { safeWriteFile } from '../../shared-files/index.ts';
import { isTaken, textOf } from '../disk.ts';
import type { SkillTarget } from '../target.ts';
import { applyPluginChange, type PluginChange, planPluginChange, undoPluginChange } from './plugin-list.ts';

/** In the home, so that every move is a rename; outside `skills`, so that the engine sees nothing half made. */
export const workroom = (home: string) => join(home, '.quorvel-skill-change');
const journalFile = (home: string) => join(workroom(home), 'journal.json');
const waitingPlace = (home: string, step: number) => join(workroom(home), `replaced-${step}`);

/** What stands at `path` goes, and `staged`, which lies in the workroom, takes its place. */
export interface Move {
  path: string;
  staged?: string;
}

interface Swap {
  moves: Move[];
  enable?: string[];
  disable?: string[];
  /** Folders that go too when the moves have left them empty. */
  prune?: string[];
  marker?: Move;
}

/** Its paths are relative to the home, which may be moved before the next start. */
interface Journal {
  moves: Move[];
  /** That weren't there before, the deepest first. */
  folders: string[];
  plugins?: PluginChange;
}

/** Whether the list of enabled plugins changed. After a failure the journal is left for `undoSwap`. */
export async function swap({ home, profile }: SkillTarget, change: Swap): Promise<boolean> {
  const moves = change.marker ? [...change.moves, change.marker] : change.moves;
  const plugins = planPluginChange(profile, change.enable ?? [], change.disable ?? []);
  const inHome = (path: string) => relative(home, path);
  const journal: Journal = {
    moves: moves.map(({ path, staged }) => ({ path: inHome(path), staged: staged && inHome(staged) })),
    folders: (await missingFolders(moves)).map(inHome),
    plugins,
  };
  safeWriteFile(journalFile(home), JSON.stringify(journal));

  async function carryOut({ path, staged }: Move, step: number): Promise<void> {
    if (await isTaken(path)) await moveWhenFree(path, waitingPlace(home, step));
    if (staged) await moveTo(staged, path);
  }
  for (const [step, move] of change.moves.entries()) await carryOut(move, step);
  for (const folder of change.prune ?? []) await removeIfEmpty(folder);
  if (plugins) applyPluginChange(profile, plugins);
  if (change.marker) await carryOut(change.marker, change.moves.length);
  removeWhenFree(journalFile(home));
  return plugins !== undefined;
}

/** Puts back what an unfinished swap has replaced. It may itself be cut short, and is then done again. */
export async function undoSwap({ home, profile }: SkillTarget): Promise<void> {
  const text = await textOf(journalFile(home));
  if (text === undefined) return;
  const { moves, folders, plugins }: Journal = JSON.parse(text);
  function inHome(path: string): string {
    if (unsafeArchivePath(path)) throw new Error(`${journalFile(home)}: ${path}`);
    return join(home, path);
  }
  for (const [step, move] of [...moves.entries()].reverse()) {
    const path = inHome(move.path);
    // Only while the staged one is away from its place is what stands at `path` ours.
    if (move.staged && !(await isTaken(inHome(move.staged))))
      await ((await isTaken(path))
        ? moveTo(path, inHome(move.staged))
        : mkdir(inHome(move.staged), { recursive: true }));
    if (!(await isTaken(waitingPlace(home, step)))) continue;
    await removeIfEmpty(path);
    await moveTo(waitingPlace(home, step), path);
  }
  for (const folder of folders) await removeIfEmpty(inHome(folder));
  if (plugins) undoPluginChange(profile, plugins);
  removeWhenFree(journalFile(home));
}

async function moveTo(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true });
  await moveWhenFree(from, to);
}

/** It fails for a folder that holds something, which is then meant to stay. */
const removeIfEmpty = (folder: string) => rmdir(folder).catch(() => {});

async function missingFolders(moves: Move[]): Promise<string[]> {
  const missing = new Set<string>();
  for (const { path } of moves.filter((move) => move.staged))
    for (let folder = dirname(path); !(await isTaken(folder)); folder = dirname(folder)) missing.add(folder);
  return [...missing].sort().reverse();
}
