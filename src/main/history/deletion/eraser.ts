import { enginePaths } from '../../profile-paths/index.ts';
import { deleteProfileSessionBackgroundExchanges, loadAnsweredBackgroundTaskIds } from '../overlays/index.ts';
import { createRest } from '../rest.ts';
import { getDbConnection, inTransaction, storePath } from '../store.ts';
import { deleteSessionRows, readHelperSessions } from './delete-rows.ts';
import { eraseFromCopies } from './erase-copies.ts';
import { eraseFiles } from './erase-files.ts';
import { emptyLog, eraseMessages, mergeTextIndexes } from './erase-store.ts';
import { eraseUnsent } from './pasted-files.ts';
import { createSlices, type ProfileSlices, type Slices } from './slices.ts';
import { forgetDeletedSessions, noteDeletedSessions, readDeletedSessions } from './unfinished.ts';

const TASK_OWNERS_AT_ONCE = 1000;

/**
 * Takes off the disk what is left of deleted sessions, a little at a time. Whatever interrupts it, the store still
 * knows what is left, and the next look at the list goes on.
 */
function createEraser() {
  /** The latest round of each store, while it lasts. */
  const rounds = new Map<string, Promise<void>>();
  /** The data root in which what was never sent has been looked for. */
  let tidied = '';

  /** Fulfils when messages and files are gone; the index and the log follow by themselves. */
  function eraseDeleted(profile: string): Promise<void> {
    const path = storePath(profile);
    const slices = createSlices(profile);
    const contents = (rounds.get(path) ?? Promise.resolve()).then(() => eraseContents(slices, profile));
    // A later round would have to merge everything again, so this one leaves it to that.
    const isLatest = (): boolean => rounds.get(path) === round;
    const round = contents
      .then((ids) => eraseTraces(slices, ids, profile, isLatest))
      .catch((error) => console.warn('[sessions] the rest of a deletion waits:', error))
      .finally(() => isLatest() && rounds.delete(path));
    rounds.set(path, round);
    return contents.then(() => {});
  }

  /** Goes on with a deletion that was interrupted; costs next to nothing when there is none. */
  function finishDeletions(profile: string): void {
    if (tidied !== enginePaths.OSTREL_HOME) {
      tidied = enginePaths.OSTREL_HOME;
      eraseUnsent(createSlices(profile)).catch((error) => console.warn('[sessions] old pasted files stay:', error));
    }
    if (rounds.has(storePath(profile))) return;
    try {
      const db = getDbConnection(true, profile);
      if (db && readDeletedSessions(db).length > 0) eraseDeleted(profile).catch(() => {}); // Its round tells the log.
    } catch (error) {
      console.warn('[sessions] unfinished deletions unknown:', error); // The list may be readable all the same.
    }
  }

  return { eraseDeleted, finishDeletions, erasingEnded: () => Promise.all(rounds.values()) };
}

async function eraseContents(slices: ProfileSlices, profile: string): Promise<string[]> {
  await deleteForgottenTasks(slices, profile);
  const ids = readDeletedSessions(slices.reader());
  const beside = forgetTasks(ids, profile);
  const files = eraseFiles(slices, ids, profile);
  // A file that can't be removed must not keep the messages.
  await Promise.allSettled([beside, files]);
  await eraseMessages(slices, ids);
  await Promise.all([beside, files]);
  return ids;
}

/** Those of background tasks that the deletion itself couldn't find, since the record of them was out of reach. */
async function deleteForgottenTasks(slices: Slices, profile: string): Promise<void> {
  const known = readDeletedSessions(slices.reader());
  const tasks = loadAnsweredBackgroundTaskIds(known, profile).filter((id) => !known.includes(id));
  if (tasks.length === 0) return;
  await slices.write((db) =>
    inTransaction(db, 'write', () => {
      const sessions = [...tasks, ...readHelperSessions(db, tasks)];
      deleteSessionRows(db, sessions);
      noteDeletedSessions(db, sessions);
    }),
  );
}

/** Removes the answers of background tasks, which lie beside the store. */
export async function forgetTasks(sessionIds: readonly string[], profile: string): Promise<void> {
  const rest = createRest();
  for (let from = 0; from < sessionIds.length; from += TASK_OWNERS_AT_ONCE) {
    deleteProfileSessionBackgroundExchanges(sessionIds.slice(from, from + TASK_OWNERS_AT_ONCE), profile);
    await rest();
  }
}

async function eraseTraces(
  slices: ProfileSlices,
  sessionIds: readonly string[],
  profile: string,
  isWanted: () => boolean,
): Promise<void> {
  if (isWanted()) await mergeTextIndexes(slices, isWanted);
  if (!isWanted()) return;
  await emptyLog(slices);
  await eraseFromCopies(slices, sessionIds, profile);
  await slices.write((db) => forgetDeletedSessions(db, sessionIds));
}

export const { eraseDeleted, finishDeletions, erasingEnded } = createEraser();
