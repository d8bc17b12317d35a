import type {
  SessionDeletionOwnership,
  SessionDeletionPreview,
  SessionDeletionResult,
} from '../../../shared/history/items.ts';
import { tableColumns } from '../columns.ts';
import { readSessionContextFolders } from '../folders/index.ts';
import { deleteProfileSessionBackgroundExchanges } from '../overlays/index.ts';
import { getDbConnection, hasStore, inTransaction, type Store } from '../store.ts';
import { createDeletionConfirmations } from './confirmations.ts';
import { deleteSessionRows } from './delete-rows.ts';
import {
  assertSessionDeletionScope,
  describeSessionDeletion,
  normalizeDeletionIds,
  readSessionDeletionRows,
  type SessionDeletionRow,
} from './plan.ts';
import { finishDeletions, noteDeletedSessions } from './unfinished.ts';

interface Deleted {
  conversations: number;
  /** Everything of these is gone from the store. */
  sessions: string[];
}

/**
 * Deletes whole conversations of the local engine. The user is first shown what goes; then exactly that goes, in one
 * transaction, or nothing.
 */
export function createLocalDeletion(removeFromLists: (sessionIds: readonly string[], profile: string) => void) {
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

  function deleteSessions(sessionIds: unknown, profile: string, token?: string): SessionDeletionResult {
    const ids = normalizeDeletionIds(sessionIds);
    if (ids.length === 0) return { requested: 0, deleted: 0 };
    const plan = token ? takeSessionDeletionConfirmation(token, { mode: 'local', profile, ids }) : undefined;
    const db = getDbConnection(false, profile);
    if (!db && plan) throw new Error('session-deletion-scope-changed');
    if (!db && hasStore(profile)) throw new Error('session-deletion-ownership-unavailable');
    const deleted = db ? commit(db, ids, plan?.rows) : { conversations: 0, sessions: ids };
    try {
      if (db) finishDeletions(profile);
      else deleteProfileSessionBackgroundExchanges(ids, profile);
    } finally {
      removeFromLists(deleted.sessions, profile);
    }
    return { requested: ids.length, deleted: deleted.conversations };
  }

  return { localSessionDeletionOwnership, previewLocalSessionDeletion, deleteSessions };
}

function readRows(ids: readonly string[], profile: string): SessionDeletionRow[] {
  if (ids.length === 0) return [];
  const db = getDbConnection(true, profile);
  if (!db) throw new Error('session-deletion-ownership-unavailable');
  return inTransaction(db, 'read', () => readSessionDeletionRows(db, ids));
}

function commit(db: Store, ids: readonly string[], expected: SessionDeletionRow[] | undefined): Deleted {
  return inTransaction(db, 'write', () => {
    const rows = readSessionDeletionRows(db, ids);
    assertSessionDeletionScope(rows, expected);
    const segments = new Set(rows.map((row) => row.segment_id));
    const strangers = ids.filter((id) => !segments.has(id));
    if (readSessionContextFolders(db, strangers, { strict: true }).size > 0) {
      throw new Error('session-deletion-project-confirmation-required');
    }
    const hasParentColumn = tableColumns(db, 'sessions').has('parent_session_id');
    const sessions = [...strangers, ...segments];
    for (const id of sessions) {
      const deleted = deleteSessionRows(db, id, hasParentColumn);
      if (segments.has(id) && deleted !== 1) throw new Error('session-deletion-scope-changed');
    }
    noteDeletedSessions(db, sessions);
    return { conversations: new Set(rows.map((row) => row.selected_id)).size, sessions };
  });
}
