/**
 * Takes a session and a JSON list of sources. One with a parent only goes on with somebody's older one; those that go on
 * with this one are taken along.
 */
export const CLAIM_SESSION_SQL = `
  WITH RECURSIVE line(id, ended) AS (
    SELECT id, end_reason FROM sessions WHERE id = ? AND parent_session_id IS NULL
    UNION SELECT s.id, s.end_reason FROM line JOIN sessions s ON s.parent_session_id = line.id
    WHERE line.ended = 'compression')
  UPDATE sessions SET source = 'desktop'
  WHERE id IN (SELECT id FROM line) AND source IN (SELECT value FROM json_each(?))`;
