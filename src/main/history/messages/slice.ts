import { HISTORY_CONTENT_PAGE_CHARS } from '../../../shared/history/pages.ts';
import { tableColumns } from '../columns.ts';
import type { SessionOverlays } from '../overlays/index.ts';
import type { Store } from '../store.ts';

/** A message's place in its conversation. */
interface Place {
  id: number;
  time: number;
}

/** The messages from `first` up to, but without, `end`. A side that isn't named is the conversation's own. */
export interface MessageRange {
  first?: Place;
  end?: Place;
}

/** Bytes that are read and handed over in a few milliseconds; a message costs as much as so many, however short. */
export const SLICE_BYTES = 1_000_000;
export const MESSAGE_BYTES = 2500;
/** A slice begins with a question, unless one turn alone is so many times too much. */
export const LONGEST_TURN = 3;

/** The turns that come before `end`, as many as make a slice. */
export function sliceBefore(db: Store, sessionId: string, end: Place | undefined): MessageRange {
  const before = rangeCondition({ end });
  const isPlain = tableColumns(db, 'messages').has('display_kind') ? 'display_kind IS NULL' : '1';
  const newestFirst = db.prepare(`
    SELECT id, timestamp AS time, role = 'user' AND ${isPlain} AS asks,
      min(ifnull(octet_length(content), 0), ${4 * HISTORY_CONTENT_PAGE_CHARS}) + ifnull(octet_length(tool_calls), 0) AS size
    FROM messages WHERE session_id = ? ${before.sql} ORDER BY timestamp DESC, id DESC`);
  let bytes = 0;
  let first: Place | undefined;
  for (const { id, time, asks, size } of newestFirst.iterate(sessionId, ...before.values)) {
    if (first) return { first, end }; // There is something before it.
    bytes += Number(size) + MESSAGE_BYTES;
    const isFull = bytes >= (asks ? SLICE_BYTES : LONGEST_TURN * SLICE_BYTES);
    if (isFull && typeof time === 'number') first = { id: Number(id), time };
  }
  return { end };
}

/** The range as further conditions of a query for messages. */
export function rangeCondition({ first, end }: MessageRange): { sql: string; values: number[] } {
  return {
    sql: `${first ? 'AND (timestamp, id) >= (?, ?)' : ''} ${end ? 'AND (timestamp, id) < (?, ?)' : ''}`,
    values: [first, end].flatMap((place) => (place ? [place.time, place.id] : [])),
  };
}

/** Of what the application adds to a conversation, the share of one slice, whose messages have these `ids`. */
export function overlaysWithin(
  overlays: SessionOverlays,
  { first, end }: MessageRange,
  ids: readonly number[],
  isStored: (messageId: number) => boolean,
): SessionOverlays {
  if (!first && !end) return overlays;
  // What has no place of its own comes at the conversation's end.
  const holds = (anchor: number) => (anchor === 0 ? !first : ids.includes(anchor) || (!end && !isStored(anchor)));
  return {
    continuation: first ? [] : overlays.continuation,
    exchanges: overlays.exchanges.filter(({ afterMessageId, askedAt }) =>
      askedAt ? askedAt >= (first?.time ?? 0) && askedAt < (end?.time ?? Infinity) : holds(afterMessageId),
    ),
    errors: overlays.errors,
    typedFor: overlays.typedFor,
    period: { from: first?.time, until: end?.time },
  };
}
