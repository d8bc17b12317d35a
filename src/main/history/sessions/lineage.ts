import { tableColumns } from '../columns.ts';
import { COMPRESSION_DELETION_COLUMNS, EARLIER_SEGMENTS_SQL, LATEST_SEGMENT_SQL } from '../sql/index.ts';
import type { Store } from '../store.ts';

function knowsSegments(db: Store): boolean {
  const columns = tableColumns(db, 'sessions');
  return COMPRESSION_DELETION_COLUMNS.every((column) => columns.has(column));
}

interface Segment {
  id: string;
  title: string | null;
}

/** Reads the sessions that a conversation had before it was compressed, the nearest first. */
export function earlierSegments(db: Store): (sessionId: string) => Segment[] {
  const statement = knowsSegments(db) ? db.prepare(EARLIER_SEGMENTS_SQL) : undefined;
  return (sessionId) => (statement?.all(sessionId) ?? []) as unknown as Segment[];
}

/** Reads the session in which a conversation goes on now; the same id when it was never compressed. */
export function latestSegment(db: Store): (sessionId: string) => string {
  const statement = knowsSegments(db) ? db.prepare(LATEST_SEGMENT_SQL) : undefined;
  return (sessionId) => String(statement?.get(sessionId)?.id ?? sessionId);
}
