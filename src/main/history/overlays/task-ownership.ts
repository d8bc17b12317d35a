/*
 * Keeps and answers which conversation a background task belongs to. Writes go to the sidecar
 * database, or to the fallback store when the sidecar can't be opened or the write throws; a
 * sidecar write that succeeds then drops the fallback's entry for that task. Reads go the same way
 * round: the sidecar's row wins, and the fallback counts where there is none.
 */
import type { BackgroundTaskState } from '../../../shared/history/items.ts';
import { textOf } from '../../../shared/record.ts';
import { hasTable } from '../columns.ts';
import { NOW } from '../own-tables.ts';
import type { Store } from '../store.ts';
import {
  deleteFallbackBackgroundOwnership,
  type FallbackTask,
  loadFallbackBackgroundOwnership,
  persistFallbackBackgroundOwnership,
} from './ownership-fallback.ts';
import {
  BACKGROUND_OWNERSHIP_TABLE,
  BACKGROUND_PARENT_TOMBSTONE_TABLE,
  BACKGROUND_TABLE,
  backgroundOwnershipHasQuestion,
  backgroundSidecarExists,
  ensureOwnershipTables,
  openBackgroundSidecar,
} from './sidecar.ts';

const NOT_OWNED: BackgroundTaskState = {
  completed: false,
  owned: false,
  parentDeleted: false,
  parentSessionId: null,
  question: null,
};

/** Records which conversation a background task belongs to. True means: recorded, and hidden from lists from now on. */
export function persistSessionBackgroundTaskOwnership(
  parentSessionId: unknown,
  taskId: unknown,
  question: unknown,
  profile?: string,
): boolean {
  // A blank parent, task or question refuses the record before a store is opened, so a task of "
  // " returns false and leaves no row.
  const parent = textOf(parentSessionId).trim();
  const task = textOf(taskId).trim();
  const asked = textOf(question).trim();
  if (!parent || !task || !asked) return false;
  const db = openBackgroundSidecar(false, profile);
  if (!db) return persistFallbackBackgroundOwnership(parent, task, asked, profile);
  try {
    ensureOwnershipTables(db);
    // It was only just asked there, so what was deleted is a copy, which a backup had brought to another machine.
    db.prepare(`DELETE FROM ${BACKGROUND_PARENT_TOMBSTONE_TABLE} WHERE parent_session_id = ?`).run(parent);
    // Must come after the DELETE: with the tombstone still there, the row would be stored as one
    // whose parent is deleted.
    persistBackgroundTaskOwnershipInDb(db, parent, task, asked);
  } catch (error) {
    console.error('[background-sidecar] Failed to persist task ownership:', error);
    return persistFallbackBackgroundOwnership(parent, task, asked, profile);
  } finally {
    db.close();
  }
  // Last, so that the task stays recorded in the fallback until the sidecar has it.
  deleteFallbackBackgroundOwnership(task, profile);
  return true;
}

/**
 * Inserts or refreshes the task's row and returns the state it now has. Throws when the task is
 * already recorded for another parent.
 */
export function persistBackgroundTaskOwnershipInDb(
  db: Store,
  parentSessionId: string,
  taskId: string,
  question: string,
): BackgroundTaskState {
  ensureOwnershipTables(db);
  const old = db
    .prepare(`SELECT parent_session_id AS parent, parent_deleted AS deleted, question
      FROM ${BACKGROUND_OWNERSHIP_TABLE} WHERE task_id = ?`)
    .get(taskId);
  if (old && old.parent !== parentSessionId) throw new Error('background task ownership collision');
  const tombstone = db
    .prepare(`SELECT 1 FROM ${BACKGROUND_PARENT_TOMBSTONE_TABLE} WHERE parent_session_id = ?`)
    .get(parentSessionId);
  // The mark only ever gets set here: an earlier row that has it, or a tombstone of the parent, is
  // enough.
  const parentDeleted = Boolean(old?.deleted) || tombstone !== undefined;
  // The parent is left out of the update because it is known to be equal by now. An empty question
  // keeps the stored one: 'Why?' followed by '' stays 'Why?'.
  db.prepare(`
    INSERT INTO ${BACKGROUND_OWNERSHIP_TABLE} (task_id, parent_session_id, question, parent_deleted, updated_at)
    VALUES (?, ?, ?, ?, ${NOW})
    ON CONFLICT (task_id) DO UPDATE SET
      question = CASE WHEN excluded.question <> '' THEN excluded.question ELSE question END,
      parent_deleted = max(parent_deleted, excluded.parent_deleted), updated_at = excluded.updated_at`).run(
    taskId,
    parentSessionId,
    question,
    Number(parentDeleted),
  );
  return {
    completed: false,
    owned: true,
    parentDeleted,
    parentSessionId,
    question: question || textOf(old?.question) || null,
  };
}

/** What is known of a background task, wherever it was recorded. */
export function getProfileSessionBackgroundTaskState(taskId: unknown, profile?: string): BackgroundTaskState {
  const task = textOf(taskId).trim();
  if (!task) return NOT_OWNED;
  const fallback = fromFallback(loadFallbackBackgroundOwnership(profile).get(task));
  if (!backgroundSidecarExists(profile)) return fallback;
  const db = openBackgroundSidecar(true, profile);
  // A sidecar that exists but won't open may hold a newer answer, so the fallback isn't passed off
  // as the truth.
  if (!db) throw new Error('Failed to open background sidecar ownership');
  try {
    return readState(db, task) ?? fallback;
  } finally {
    db.close();
  }
}

/**
 * Undefined means that the sidecar knows nothing of the task, which lets the caller turn to the
 * fallback.
 */
function readState(db: Store, taskId: string): BackgroundTaskState | undefined {
  if (!hasTable(db, BACKGROUND_OWNERSHIP_TABLE)) return undefined;
  // A table without that column would make the query fail, so an empty text is selected instead
  // and ends up as null.
  const question = backgroundOwnershipHasQuestion(db) ? 'question' : `''`;
  const row = db
    .prepare(`SELECT parent_session_id AS parent, parent_deleted AS deleted, ${question} AS question
      FROM ${BACKGROUND_OWNERSHIP_TABLE} WHERE task_id = ?`)
    .get(taskId);
  if (!row) return undefined;
  // A row in the other table is what counts as completed, whatever it contains.
  const answered =
    hasTable(db, BACKGROUND_TABLE) && db.prepare(`SELECT 1 FROM ${BACKGROUND_TABLE} WHERE task_id = ?`).get(taskId);
  return {
    completed: Boolean(answered),
    owned: true,
    parentDeleted: Boolean(row.deleted),
    parentSessionId: String(row.parent),
    question: textOf(row.question).trim() || null,
  };
}

const fromFallback = (task: FallbackTask | undefined): BackgroundTaskState =>
  task
    ? {
        completed: false,
        owned: true,
        parentDeleted: task.parentDeleted,
        parentSessionId: task.parentSessionId,
        question: task.question || null,
      }
    : NOT_OWNED;
