/** How a conversation ended; no row when it went on in another session. Takes the session's id. */
export const FINISHED_HISTORY_SQL = `
  SELECT source, ended_at, end_reason FROM sessions s
  WHERE id = ? AND NOT EXISTS (SELECT 1 FROM sessions child WHERE child.parent_session_id = s.id)`;
