import { SESSION_TERMINAL_SOURCES } from '../../../shared/history/sessions.ts';
import { UNWATCHED_PATIENCE_MS, whenStoreIsFree } from '../when-free.ts';

/**
 * The engine files a conversation under the door it came by, and the gateway and the command line are those of other
 * programs too. This says that the user began it here. False while the engine hasn't stored it.
 */
export function claimSessionForDesktop(sessionId: string, profile: string): Promise<boolean> {
  return whenStoreIsFree(profile, UNWATCHED_PATIENCE_MS, (db) => {
    // One with a parent only goes on with somebody's older one. Those that go on with this one are taken along.
    db.prepare(`
      WITH RECURSIVE line(id, ended) AS (
        SELECT id, end_reason FROM sessions WHERE id = ? AND parent_session_id IS NULL
        UNION SELECT s.id, s.end_reason FROM line JOIN sessions s ON s.parent_session_id = line.id
        WHERE line.ended = 'compression')
      UPDATE sessions SET source = 'desktop'
      WHERE id IN (SELECT id FROM line) AND source IN (SELECT value FROM json_each(?))`).run(
      sessionId,
      JSON.stringify(SESSION_TERMINAL_SOURCES),
    );
    return db.prepare('SELECT 1 FROM sessions WHERE id = ?').get(sessionId) !== undefined;
  });
}
