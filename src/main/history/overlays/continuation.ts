/*
 * Keeps one JSON list for each conversation with the items from before its engine session, and
 * gives it back as history items. The same normalising runs on writing and on loading, so a record
 * is filtered again before it is shown. Ids and times aren't stored but derived from the positions
 * in the list.
 */
import { type ChatAttachment, isStoredPicture } from '../../../shared/chat/attachment.ts';
import { SYNTHETIC_ID_BASE } from '../../../shared/history/ids.ts';
import type { ContinuationItem, HistoryItem } from '../../../shared/history/items.ts';
import { fieldsOf, jsonOf, textOf } from '../../../shared/record.ts';
import { hasTable } from '../columns.ts';
import { deleteRowsOfSessions } from '../own-tables.ts';
import type { Store } from '../store.ts';

const TABLE = 'desktop_session_continuations';

export const ensureContinuationTable = (db: Store): void =>
  db.exec(`CREATE TABLE IF NOT EXISTS ${TABLE} (session_id TEXT PRIMARY KEY, prefix_json TEXT NOT NULL)`);

/** Keeps the transcript that a conversation had before its engine session began, in place of an earlier record. */
export function persistSessionContinuation(db: Store, sessionId: string, items: readonly ContinuationItem[]): void {
  ensureContinuationTable(db);
  // The session is the primary key, so the insert would fail while an earlier record is there.
  db.prepare(`DELETE FROM ${TABLE} WHERE session_id = ?`).run(sessionId);
  db.prepare(`INSERT INTO ${TABLE} (session_id, prefix_json) VALUES (?, ?)`).run(
    sessionId,
    JSON.stringify(normalizeContinuationItems(items)),
  );
}

export function loadSessionContinuationItems(db: Store, sessionId: string): HistoryItem[] {
  // Only writing creates the table; on loading, a missing one means that nothing was kept.
  if (!hasTable(db, TABLE)) return [];
  const row = db.prepare(`SELECT prefix_json FROM ${TABLE} WHERE session_id = ?`).get(sessionId);
  const items = jsonOf(textOf(row?.prefix_json));
  return Array.isArray(items) ? continuationItemsToHistory(items) : [];
}

/** All that lie in a store, as they lie there. */
export const storedContinuations = (db: Store): string[] =>
  hasTable(db, TABLE)
    ? db
        .prepare(`SELECT prefix_json FROM ${TABLE}`)
        .all()
        .map((row) => String(row.prefix_json))
    : [];

export function deleteSessionContinuation(db: Store, sessionIds: readonly string[]): void {
  deleteRowsOfSessions(db, TABLE, sessionIds);
}

/** Items of the five kinds with members of the right types; everything else is left out. */
const normalizeContinuationItems = (items: readonly unknown[]): ContinuationItem[] => items.flatMap(normalizeItem);

/**
 * Answers a list of one item or none, so that `flatMap` drops what doesn't fit. Members are copied
 * by name, and others don't get through.
 */
function normalizeItem(value: unknown): ContinuationItem[] {
  const item = fieldsOf(value);
  const { kind } = item;
  const content = textOf(item.content);
  const call = { callId: textOf(item.callId), name: textOf(item.name) };
  const attachments = Array.isArray(item.attachments)
    ? (item.attachments.filter(isAttachment) as ChatAttachment[])
    : [];
  // Spreading false adds nothing, so an item without attachments lacks the member instead of
  // carrying an empty list.
  const files = attachments.length > 0 && { attachments };
  const error = textOf(item.error);
  if (kind === 'user') return [{ kind, content, ...files }];
  if (kind === 'assistant') return [{ kind, content, ...(error && { error }), ...files }];
  if (kind === 'reasoning') return [{ kind, text: textOf(item.text) }];
  if (kind === 'tool_call') return [{ kind, ...call, args: textOf(item.args) }];
  if (kind === 'tool_result') return [{ kind, ...call, content, ...files }];
  return [];
}

/**
 * An image has to pass the check for stored pictures; for other attachments a textual `kind` is
 * enough.
 */
function isAttachment(value: unknown): boolean {
  const { kind } = fieldsOf(value);
  return kind === 'image' ? isStoredPicture(value) : typeof kind === 'string';
}

/** Rows older than every stored one. An item that is left out keeps its place in the numbers. */
export function continuationItemsToHistory(items: readonly unknown[]): HistoryItem[] {
  return items.flatMap((value, position) =>
    normalizeItem(value).map((item) => {
      // With three items of which the second is left out, the ids are the base and the base minus
      // 2, and the times 0 and 2.
      const row = { id: SYNTHETIC_ID_BASE - position, timestamp: position };
      // Both normally hang on an assistant row; here each is given its own id as that row.
      const isModels = item.kind === 'reasoning' || item.kind === 'tool_call';
      return { ...item, ...row, ...(isModels && { assistantId: row.id }) } as HistoryItem;
    }),
  );
}
