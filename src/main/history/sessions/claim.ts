import { SESSION_TERMINAL_SOURCES } from '../../../shared/history/sessions.ts';
import { CLAIM_SESSION_SQL } from '../sql/claim.ts';
import { UNWATCHED_PATIENCE_MS, whenStoreIsFree } from '../when-free.ts';

/**
 * The engine files a conversation under the door it came by, and the gateway and the command line are those of other
 * programs too. This says that the user began it here. False while the engine hasn't stored it.
 */
export function claimSessionForDesktop(sessionId: string, profile: string): Promise<boolean> {
  return whenStoreIsFree(profile, UNWATCHED_PATIENCE_MS, (db) => {
    db.prepare(CLAIM_SESSION_SQL).run(sessionId, JSON.stringify(SESSION_TERMINAL_SOURCES));
    return db.prepare('SELECT 1 FROM sessions WHERE id = ?').get(sessionId) !== undefined;
  });
}
