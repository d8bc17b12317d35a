import { createRest } from '../rest.ts';
import { CONVERSATION_SQL } from '../sql/index.ts';
import type { Store } from '../store.ts';

/** Picks, from a stream of messages with falling ids, the sessions that began last, each with its oldest message. */
export function createNewestSessions<Session extends { startedAt: number }, Message>(wanted: number) {
  const found = new Map<Session, Message>();
  /** When the wanted sessions so far began, the latest first. */
  let starts: number[] = [];

  return {
    add(session: Session, message: Message): void {
      if (!found.has(session)) starts = [...starts, session.startedAt].sort((a, b) => b - a).slice(0, wanted);
      found.set(session, message);
    },
    /** No session that began before this can be among them any more; nothing while some are still wanted. */
    earliestStart: (): number | undefined => starts[wanted - 1],
    result(): [Session, Message][] {
      return [...found].sort(([a], [b]) => b.startedAt - a.startedAt).slice(0, wanted);
    },
  };
}

/**
 * Tells, for `since` or any later time, the lowest message id of the conversations whose last session began from then
 * on: the stream needn't be read below it. Ids don't always rise with time, since an import gives old messages the
 * highest ones.
 */
export async function readLowestIds(db: Store, since: number): Promise<(time: number) => number> {
  const rest = createRest();
  const lowestOf = (sessions: string) => `(SELECT min(+m.id) FROM messages m WHERE m.session_id ${sessions})`;
  const statement = db.prepare(`SELECT CAST(started_at AS REAL) AS start,
    CASE WHEN parent_session_id IS NULL THEN ${lowestOf('= s.id')} ELSE ${lowestOf(`IN ${CONVERSATION_SQL}`)} END AS id
    FROM sessions s WHERE started_at >= ?`);
  const sessions: { start: number; id: number }[] = [];
  for (const { start, id } of statement.iterate(since)) {
    if (id !== null) sessions.push({ start: Number(start), id: Number(id) });
    await rest();
  }
  let known = { time: Number.NaN, id: 0 };
  return (time) => {
    if (time === known.time) return known.id;
    const id = sessions.reduce((lowest, it) => (it.start >= time && it.id < lowest ? it.id : lowest), Infinity);
    known = { time, id };
    return id;
  };
}
