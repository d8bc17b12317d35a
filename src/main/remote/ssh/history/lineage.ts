import { historySql } from '../../../history/index.ts';
import { literal } from './program.ts';

const { delegated, marked } = historySql;

/** The children of a session in which its conversation may go on. Older engines tell a branch by its parent's end alone. */
const HEIRS = `SELECT s.id AS id FROM sessions parent JOIN sessions s ON s.parent_session_id = parent.id
  WHERE parent.id = ? AND s.source <> 'tool' AND NOT ${delegated('s')} AND NOT ${marked('s', '_branched_from')}
    AND NOT ifnull(parent.end_reason = 'branched' AND s.started_at >= parent.ended_at, 0)`;

const LATEST_MESSAGE = '(SELECT max(m.timestamp) FROM main.messages m WHERE m.session_id = s.id)';

const AFTER_COMPRESSION_SQL = `${HEIRS} AND parent.end_reason = 'compression'
  ORDER BY CASE WHEN s.end_reason = 'compression' THEN 0 WHEN s.ended_at IS NULL THEN 1 ELSE 2 END,
    coalesce(max(s.last_activity_at, ${LATEST_MESSAGE}), s.last_activity_at, ${LATEST_MESSAGE}, s.started_at) DESC,
    s.started_at DESC, s.id DESC LIMIT 1`;

const NEWEST_HEIR_SQL = `${HEIRS} ORDER BY s.started_at DESC, s.id DESC LIMIT 1`;

/**
 * Gives a reading program `resolve_history_session`: the last session of a conversation that has messages; and
 * `session_before`: the one that it had before this one was begun by a compression.
 */
export const SSH_HISTORY_LINEAGE = `
def resolve_history_session(id):
    if not knows_segments(db):
        return id
    visited = {id}
    def walk(start, next_sql, steps):
        line = [start]
        for _ in range(steps):
            child = db.execute(next_sql, [line[-1]]).fetchone()
            if not child or not child["id"] or child["id"] in visited:
                break
            visited.add(child["id"])
            line.append(child["id"])
        return line
    tip = walk(id, ${literal(AFTER_COMPRESSION_SQL)}, 100)[-1]
    for session in reversed(walk(tip, ${literal(NEWEST_HEIR_SQL)}, 32)):
        if db.execute("SELECT 1 FROM main.messages WHERE session_id = ? LIMIT 1", [session]).fetchone():
            return session
    return tip

def session_before(id):
    earlier = db.execute(${literal(historySql.EARLIER_SEGMENTS_SQL)}, [id]).fetchone() if knows_segments(db) else None
    return earlier and earlier["id"]
`;
