/*
 * Turns the stored messages of one local conversation into the items a page shows, whole or as a
 * slice of turns. Both entry points hand a range to one reader, which collects rows, previews,
 * prompt images and overlays inside a single read transaction and merges them afterwards as plain
 * data. The order of merging counts: the messages get the image room first, then the continuation,
 * and what is left travels in the cursor to the next older slice.
 */
import type { HistoryCursor, HistoryItem, HistorySlice } from '../../../shared/history/items.ts';
import { HISTORY_CONTENT_PAGE_CHARS } from '../../../shared/history/pages.ts';
import { tableColumns } from '../columns.ts';
import { createImageRoom, loadPromptImageAttachments, mergeStoredPromptImageAttachments } from '../images/index.ts';
import { loadSessionOverlays, mergeSessionOverlays } from '../overlays/index.ts';
import { boundedContentSql, TOOL_OUTCOME_SQL } from '../sql/index.ts';
import { getDbConnection, hasStore, inTransaction, type Store } from '../store.ts';
import { CONTENT_JSON_PREFIX } from './content.ts';
import { localHistoryContentSource } from './content-source.ts';
import { expandRowsToHistory, type ToolContentPreview } from './expand.ts';
import type { StoredMessageRow } from './row.ts';
import { type MessageRange, overlaysWithin, rangeCondition, sliceBefore } from './slice.ts';
import { readStructuredToolAttachments, readToolContentPage } from './tool-content.ts';

/** A conversation of the local engine as the page shows it, with what the application adds to it. */
export async function getSessionMessages(sessionId: string, profile: string): Promise<HistoryItem[]> {
  // An empty range has no bounds, so all rows are read and no `earlier` cursor comes back.
  return (await readHistory(sessionId, profile, () => ({}))).items;
}

/** Its newest turns, or those before `from`. All slices together are what `getSessionMessages` answers. */
export function getSessionMessagesSlice(
  sessionId: string,
  profile: string,
  from?: HistoryCursor,
): Promise<HistorySlice> {
  // The cursor serves twice: as the place before which this slice ends, and as the bearer of the
  // image room that the newer slices left over.
  return readHistory(sessionId, profile, (db) => sliceBefore(db, sessionId, from), from?.imageRoom);
}

async function readHistory(
  sessionId: string,
  profile: string,
  rangeOf: (db: Store) => MessageRange,
  imageRoom?: number,
): Promise<HistorySlice> {
  const db = getDbConnection(true, profile);
  // A store that exists but can't be opened is an error; without any store the conversation merely
  // counts as lost.
  if (!db && hasStore(profile)) throw new Error('session-store-unavailable');
  if (!db) return { items: [], isLost: true };
  // One view of the store, and nothing of it is needed after the first wait.
  const { range, items, images, overlays, isKnown } = inTransaction(db, 'read', () => {
    // Measured inside the transaction, so that a message written meanwhile can't move the bounds
    // between measuring and reading.
    const range = rangeOf(db);
    const rows = readMessageRows(db, sessionId, range);
    const previews = readPreviews(db, sessionId, rows, imageRoom);
    const ids = rows.map((row) => row.id);
    // Tells an anchor that lies in another slice from one whose message is gone; the latter falls
    // to the newest slice, which would otherwise not show it.
    const isStored = (id: number) =>
      !!db.prepare('SELECT 1 FROM messages WHERE id = ? AND session_id = ?').get(id, sessionId);
    return {
      range,
      isKnown: rows.length > 0 || !!db.prepare('SELECT 1 FROM sessions WHERE id = ?').get(sessionId),
      items: expandRowsToHistory(rows, sessionId, localHistoryContentSource(profile), previews),
      images: loadPromptImageAttachments(db, sessionId, range.first || range.end ? ids : undefined),
      overlays: overlaysWithin(loadSessionOverlays(db, sessionId, profile), range, ids, isStored),
    };
  });
  // Starts from the same allowance as the room in `readPreviews`, not from what that one left.
  const room = createImageRoom(imageRoom);
  const shown = await mergeStoredPromptImageAttachments(items, images, profile, room);
  // The newest items are fitted first, so the oldest go short when the room runs out; the second
  // reversal restores their order.
  const continuation = overlays.continuation.toReversed().map(room.fit).reverse();
  const all = mergeSessionOverlays(shown, { ...overlays, continuation });
  return {
    items: all,
    ...(all.length === 0 && !isKnown && { isLost: true }),
    ...(range.first && { earlier: { ...range.first, imageRoom: room.left() } }),
  };
}

/**
 * The tuple follows the SELECT below column by column, and the cast hides any mismatch: a new
 * column needs the same position in the query, here and in the destructuring.
 */
type Text = string | null;
type RowValues = [number, string, number, Text, Text, Text, Text, Text, Text, Text, Text, Text, Text];

/** Long tool results come only as far as their first page goes; a long list of parts as its marker alone. */
function readMessageRows(db: Store, sessionId: string, range: MessageRange): StoredMessageRow[] {
  const within = rangeCondition(range);
  const columns = tableColumns(db, 'messages');
  // A column that this store lacks is read as NULL, so the thirteen positions stay the same.
  const optional = (name: string) => (columns.has(name) ? name : 'NULL');
  // Short ones, which are nearly all, are read here as quickly as the store could look into them.
  const isLong = `(role = 'tool' AND octet_length(content) > ${HISTORY_CONTENT_PAGE_CHARS})`;
  const statement = db.prepare(`
    SELECT id, role, timestamp,
      ${boundedContentSql(isLong)},
      CASE WHEN ${isLong} THEN ${TOOL_OUTCOME_SQL} END,
      tool_call_id, tool_calls, tool_name, reasoning, reasoning_content, reasoning_details,
      ${optional('display_kind')}, ${optional('display_metadata')}
    FROM messages WHERE session_id = ? AND role IN ('user', 'assistant', 'tool') ${within.sql} ORDER BY timestamp, id`);
  // Values are read twice as fast as named ones, which counts with thousands of rows.
  statement.setReturnArrays(true);
  // The values are bound by position: the session first, then time and id of each bound that the
  // range has.
  return (statement.all(sessionId, ...within.values) as unknown as RowValues[]).map((values) => {
    const [
      id,
      role,
      timestamp,
      content,
      tool_outcome,
      tool_call_id,
      tool_calls,
      tool_name,
      reasoning,
      reasoning_content,
      reasoning_details,
      display_kind,
      display_metadata,
    ] = values;
    return {
      id,
      role,
      timestamp,
      content,
      tool_outcome,
      tool_content_bounded: 1,
      tool_call_id,
      tool_calls,
      tool_name,
      reasoning,
      reasoning_content,
      reasoning_details,
      display_kind,
      display_metadata,
    };
  });
}

function readPreviews(
  db: Store,
  sessionId: string,
  rows: StoredMessageRow[],
  imageRoom?: number,
): Map<number, ToolContentPreview> {
  // A row that holds nothing but the marker had its parts left in the store.
  const structured = rows.filter((row) => row.role === 'tool' && row.content === CONTENT_JSON_PREFIX);
  const room = createImageRoom(imageRoom);
  // Goes from the newest back, so that the newest results get the image room first.
  return new Map(
    structured.reverse().map(({ id }) => {
      // Once the room is full, images aren't even read; the first page of text still is.
      const attachments = room.isFull() ? [] : readStructuredToolAttachments(db, sessionId, id).filter(room.take);
      return [id, { page: readToolContentPage(db, sessionId, id, 0), attachments }];
    }),
  );
}
