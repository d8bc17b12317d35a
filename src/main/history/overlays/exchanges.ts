/*
 * Stores the questions and answers of background tasks in a sidecar database and gives them back
 * as overlays with a place in the conversation. An answer is written in the same transaction that
 * checks who owns the task, so it can't land in another conversation or in a deleted one. Deletion
 * leaves a tombstone, because a running task may still finish later. Functions that take a profile
 * open and close their own connection, while those that take a `Store` leave that to the caller.
 */
import { BACKGROUND_SYNTHETIC_ID_BASE, SIDECAR_BACKGROUND_SYNTHETIC_ID_BASE } from '../../../shared/history/ids.ts';
import type { BackgroundExchange, HistoryAssistantItem, HistoryUserItem } from '../../../shared/history/items.ts';
import { validSessionTime } from '../../../shared/history/sessions.ts';
import { fieldsOf, textOf } from '../../../shared/record.ts';
import { hasTable } from '../columns.ts';
import { NOW } from '../own-tables.ts';
import { inTransaction, type Store } from '../store.ts';
import { deleteFallbackBackgroundOwnership, tombstoneFallbackBackgroundParents } from './ownership-fallback.ts';
import {
  BACKGROUND_OWNERSHIP_TABLE,
  BACKGROUND_PARENT_TOMBSTONE_TABLE,
  BACKGROUND_TABLE,
  backgroundOwnershipHasQuestion,
  backgroundTableHasAnchor,
  ensureBackgroundSidecarSchema,
  openBackgroundSidecar,
} from './sidecar.ts';
import { persistBackgroundTaskOwnershipInDb } from './task-ownership.ts';
import { deleteTypedWords } from './typed-words.ts';

/** A background task's question and answer, and the stored message after which they are shown. */
export interface BackgroundExchangeOverlay {
  taskId: string;
  /** 0 for the front, -1 for the end. */
  afterMessageId: number;
  /** Of one without an answer: where in time it stands. */
  askedAt?: number;
  /**
   * The question comes first, followed by the answer if there is one.
   */
  items: readonly (HistoryUserItem | HistoryAssistantItem)[];
}

/** What was asked before and isn't answered has nobody who would show the answer. */
const STARTED_AT = Math.floor(performance.timeOrigin / 1000);

/** Stores a finished task's answer. Also true when it was dropped because its conversation is deleted. */
export function persistSessionBackgroundExchange(
  parentSessionId: unknown,
  exchange: BackgroundExchange,
  profile?: string,
): boolean {
  const parent = textOf(parentSessionId).trim();
  const given = fieldsOf(exchange);
  const [task, question, answer] = [given.taskId, given.question, given.answer].map((it) => textOf(it).trim());
  const anchor = given.afterMessageId;
  // 0 is a valid anchor, so it is compared as a number and not tested for truth. The -1 that
  // loading uses for the end isn't accepted here.
  if (!parent || !task || !question || !answer || !Number.isInteger(anchor) || (anchor as number) < 0) return false;
  const db = openBackgroundSidecar(false, profile);
  if (!db) return false;
  try {
    inTransaction(db, 'write', () => {
      ensureBackgroundSidecarSchema(db);
      // A task of another conversation ends in the catch below and so in false. With a deleted
      // parent only the insert is skipped, and the function goes on to answer true.
      if (persistBackgroundTaskOwnershipInDb(db, parent, task, question).parentDeleted) return;
      // A repeated answer changes the row in place: its id, from which the ids of the shown items
      // are derived, and its `created_at` stay the same.
      db.prepare(`
        INSERT INTO ${BACKGROUND_TABLE} (session_id, task_id, question, answer, after_message_id) VALUES (?, ?, ?, ?, ?)
        ON CONFLICT (session_id, task_id) DO UPDATE SET question = excluded.question, answer = excluded.answer,
          after_message_id = excluded.after_message_id, updated_at = ${NOW}`).run(
        parent,
        task,
        question,
        answer,
        anchor as number,
      );
    });
  } catch (error) {
    console.error('[background-sidecar] Failed to persist exchange:', error);
    return false;
  } finally {
    db.close();
  }
  // Comes only after the transaction has succeeded, since until then the file may hold the only
  // record of who owns the task.
  deleteFallbackBackgroundOwnership(task, profile);
  return true;
}

export function loadProfileSessionBackgroundExchanges(
  sessionId: string,
  profile?: string,
): BackgroundExchangeOverlay[] {
  const db = openBackgroundSidecar(true, profile);
  if (!db) return [];
  try {
    // Row ids of two databases can coincide, so the sidecar's exchanges count from a base of their
    // own.
    const exchanges = loadSessionBackgroundExchanges(db, sessionId, SIDECAR_BACKGROUND_SYNTHETIC_ID_BASE);
    return [...exchanges, ...loadUnansweredQuestions(db, sessionId)];
  } catch (error) {
    // The conversation itself is worth showing without them.
    console.error('[background-sidecar] Failed to load exchanges:', error);
    return [];
  } finally {
    db.close();
  }
}

export function loadSessionBackgroundExchanges(
  db: Store,
  sessionId: string,
  idBase = BACKGROUND_SYNTHETIC_ID_BASE,
): BackgroundExchangeOverlay[] {
  if (!hasTable(db, BACKGROUND_TABLE)) return [];
  // A table of an earlier release has no anchor column; -1 puts its exchanges at the end.
  const anchor = backgroundTableHasAnchor(db) ? 'after_message_id' : '-1';
  return db
    .prepare(`SELECT id, task_id, question, answer, ${anchor} AS anchor, created_at, updated_at
      FROM ${BACKGROUND_TABLE} WHERE session_id = ? ORDER BY id`)
    .all(sessionId)
    .flatMap((row) => overlay(row, idBase));
}

/** Their ids count up from the other end of the sidecar's. */
function loadUnansweredQuestions(db: Store, sessionId: string): BackgroundExchangeOverlay[] {
  // Reading doesn't upgrade the schema, so an older sidecar may lack the table or its column for
  // the question.
  if (!hasTable(db, BACKGROUND_OWNERSHIP_TABLE) || !backgroundOwnershipHasQuestion(db)) return [];
  const answered = hasTable(db, BACKGROUND_TABLE) ? `SELECT task_id FROM ${BACKGROUND_TABLE}` : `''`;
  // Questions asked since this process started are left out, as their answers may still come.
  // Those of deleted conversations are gone too, because deletion blanks the question.
  return db
    .prepare(`SELECT rowid AS id, task_id, question, created_at FROM ${BACKGROUND_OWNERSHIP_TABLE}
      WHERE parent_session_id = ? AND question <> '' AND created_at < ? AND task_id NOT IN (${answered}) ORDER BY rowid`)
    .all(sessionId, STARTED_AT)
    .map((row) => {
      const timestamp = validSessionTime(row.created_at);
      const id = BACKGROUND_SYNTHETIC_ID_BASE + Number(row.id);
      const taskId = String(row.task_id);
      const asked = { kind: 'user' as const, id, content: `💭 ${row.question}`, timestamp, sideTask: taskId };
      // It is kept in whole seconds, and comes behind what was said in the same one.
      return { taskId, afterMessageId: -1, askedAt: timestamp + 1, items: [asked] };
    });
}

function overlay(row: Record<string, unknown>, idBase: number): BackgroundExchangeOverlay[] {
  const [taskId = '', question, answer] = [row.task_id, row.question, row.answer].map((it) => textOf(it).trim());
  // A row with a blank part yields no overlay instead of half an exchange.
  if (!taskId || !question || !answer) return [];
  // Each row takes two ids: row 4 has the base minus 8 for its question and minus 9 for its
  // answer, and row 5 goes on at minus 10.
  const id = idBase - 2 * Number(row.id);
  const asked = validSessionTime(row.created_at);
  return [
    {
      taskId,
      afterMessageId: Number.isInteger(row.anchor) ? (row.anchor as number) : -1,
      items: [
        { kind: 'user', id, content: `💭 ${question}`, timestamp: asked },
        {
          kind: 'assistant',
          id: id - 1,
          content: `[bg ${taskId}] ${answer}`,
          timestamp: validSessionTime(row.updated_at) || asked,
        },
      ],
    },
  ];
}

/** For a copy of the sidecar, too. */
export function deleteFromSidecar(db: Store, sessionIds: readonly string[]): void {
  // Has to come first, because SQLite can't prepare a statement for a table that doesn't exist.
  ensureBackgroundSidecarSchema(db);
  inTransaction(db, 'write', () => {
    // Deleting the same conversation again only renews the time of its tombstone.
    const tombstone = db.prepare(`INSERT INTO ${BACKGROUND_PARENT_TOMBSTONE_TABLE} (parent_session_id) VALUES (?)
      ON CONFLICT (parent_session_id) DO UPDATE SET deleted_at = ${NOW}`);
    // The row of ownership stays, marked and without its question, so that a late answer still
    // finds out that its conversation is deleted.
    const disown = db.prepare(
      `UPDATE ${BACKGROUND_OWNERSHIP_TABLE} SET parent_deleted = 1, question = '', updated_at = ${NOW} WHERE parent_session_id = ?`,
    );
    const forget = db.prepare(`DELETE FROM ${BACKGROUND_TABLE} WHERE session_id = ?`);
    // All three run for each id within one transaction, so a failure can't leave a tombstone
    // beside answers that are still shown.
    for (const id of sessionIds) for (const statement of [tombstone, disown, forget]) statement.run(id);
    deleteTypedWords(db, sessionIds);
  });
}

/** Forgets the answers of deleted conversations and remembers the deletion, for tasks that are still running. */
export function deleteProfileSessionBackgroundExchanges(sessionIds: readonly string[], profile?: string): void {
  // Trimmed before they are compared: ' parent ', 'parent' and '' come down to the single id
  // 'parent'.
  const ids = [...new Set(sessionIds.map((id) => id.trim()))].filter((id) => id !== '');
  if (ids.length === 0) return;
  // Done before the sidecar is opened, so that tasks known only to the file are marked even when
  // the opening fails and this throws.
  tombstoneFallbackBackgroundParents(ids, profile);
  const db = openBackgroundSidecar(false, profile);
  if (!db) throw new Error('Failed to open background sidecar for deletion');
  try {
    deleteFromSidecar(db, ids);
  } catch (error) {
    console.error('[background-sidecar] Failed to delete exchanges:', error);
    // Storing and loading answer a failure with false or an empty list, but deletion throws, so
    // that the caller doesn't take answers for deleted that are still there.
    throw new Error('Failed to delete background sidecar exchanges');
  } finally {
    db.close();
  }
}
