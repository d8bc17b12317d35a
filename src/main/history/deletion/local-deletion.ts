import { setTimeout as wait } from 'node:timers/promises';
import type {
  SessionDeletionOwnership,
  SessionDeletionPreview,
  SessionDeletionResult,
} from '../../../shared/history/items.ts';
import { readSessionContextFolders } from '../folders/index.ts';
import { loadAnsweredBackgroundTaskIds } from '../overlays/index.ts';
import { getDbConnection, hasStore, inTransaction, type Store } from '../store.ts';
import { WATCHED_PATIENCE_MS, whenStoreIsFree } from '../when-free.ts';
import { createDeletionConfirmations, type DeletionPlan } from './confirmations.ts';
import { deleteSessionRows, readHelperSessions } from './delete-rows.ts';
import { eraseDeleted, forgetTasks } from './eraser.ts';
import { clearStagedAttachments } from './pasted-files.ts';
import {
  assertSessionDeletionScope,
  describeSessionDeletion,
  normalizeDeletionIds,
  readSessionDeletionRows,
  type SessionDeletionRow,
} from './plan.ts';
import { noteDeletedSessions } from './unfinished.ts';

/** The answer waits this long for the messages to go; those of many conversations go on without the user. */
const ERASING_AWAITED_MS = 1000;

interface Deleted {
  conversations: number;
  /** With those of their helpers. */
  sessions: string[];
}

/**
 * Deletes whole conversations of the local engine. The user is first shown what goes; then exactly that goes, in one
 * transaction, or nothing.
 */
export function createLocalDeletion(
  removeFromLists: (sessionIds: readonly string[], profile: string) => Promise<void>,
) {
  const { confirmableSessionDeletion, takeSessionDeletionConfirmation } = createDeletionConfirmations();

  function localSessionDeletionOwnership(sessionIds: unknown, profile: string): SessionDeletionOwnership[] {
    const ids = normalizeDeletionIds(sessionIds);
    return describeSessionDeletion(readRows(ids, profile), ids);
  }

  /** `current` tells whether the data root and the connection are still those of the preview. */
  function previewLocalSessionDeletion(
    sessionIds: unknown,
    profile: string,
    current: () => boolean,
  ): SessionDeletionPreview {
    const ids = normalizeDeletionIds(sessionIds);
    return confirmableSessionDeletion({ mode: 'local', profile, ids, rows: readRows(ids, profile), current });
  }

  async function deleteSessions(sessionIds: unknown, profile: string, token?: string): Promise<SessionDeletionResult> {
    const ids = normalizeDeletionIds(sessionIds);
    if (ids.length === 0) return { requested: 0, deleted: 0 };
    const plan = token ? takeSessionDeletionConfirmation(token, { mode: 'local', profile, ids }) : undefined;
    const db = getDbConnection(false, profile);
    if (!db && plan) throw new Error('session-deletion-scope-changed');
    if (!db && hasStore(profile)) throw new Error('session-deletion-ownership-unavailable');
    if (!db) {
      await removeFromLists(ids, profile);
      await forgetTasks(ids, profile);
      for (const id of ids) await clearStagedAttachments(id);
      return { requested: ids.length, deleted: 0 };
    }
    const { conversations, sessions } = await commitWhenFree(ids, profile, plan);
    // They are gone. What fails from here on is made up for at the next look at the list.
    await removeFromLists(sessions, profile).catch((error) => console.warn('[sessions] still listed:', error));
    const erased = eraseDeleted(profile).catch(() => {}); // Its round tells the log.
    await Promise.race([erased, wait(ERASING_AWAITED_MS, undefined, { ref: false })]);
    return { requested: ids.length, deleted: conversations };
  }

  return { localSessionDeletionOwnership, previewLocalSessionDeletion, deleteSessions };
}

function readRows(ids: readonly string[], profile: string): SessionDeletionRow[] {
  if (ids.length === 0) return [];
  const db = getDbConnection(true, profile);
  if (!db) throw new Error('session-deletion-ownership-unavailable');
  return inTransaction(db, 'read', () => readSessionDeletionRows(db, ids));
}

async function commitWhenFree(ids: readonly string[], profile: string, plan?: DeletionPlan): Promise<Deleted> {
  try {
    return await whenStoreIsFree(profile, WATCHED_PATIENCE_MS, (db) => {
      if (plan && !plan.current()) throw new Error('session-deletion-scope-changed');
      return inTransaction(db, 'write', () => commit(db, ids, profile, plan?.rows));
    });
  } catch (error) {
    if (error instanceof Error && error.message.startsWith('session-deletion-')) throw error;
    // Locked, full or damaged: the transaction was undone, so the outcome is known.
    console.error('[sessions] not deleted:', error);
    throw new Error('session-deletion-not-written');
  }
}

function commit(db: Store, ids: readonly string[], profile: string, expected?: SessionDeletionRow[]): Deleted {
  const rows = readSessionDeletionRows(db, ids);
  assertSessionDeletionScope(rows, expected);
  const segments = new Set(rows.map((row) => row.segment_id));
  const strangers = ids.filter((id) => !segments.has(id));
  if (readSessionContextFolders(db, strangers, { strict: true }).size > 0) {
    throw new Error('session-deletion-project-confirmation-required');
  }
  const own = [...strangers, ...segments];
  const withTasks = [...own, ...loadAnsweredBackgroundTaskIds(own, profile)];
  const sessions = [...withTasks, ...readHelperSessions(db, withTasks)];
  deleteSessionRows(db, sessions);
  noteDeletedSessions(db, sessions);
  return { conversations: new Set(rows.map((row) => row.selected_id)).size, sessions };
}
