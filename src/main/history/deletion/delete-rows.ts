import { deleteSessionContextFolderForSession } from '../folders/index.ts';
import { deletePromptImageAttachmentsForSession } from '../images/index.ts';
import { deleteSessionBackgroundExchangesForSession, deleteSessionContinuationForSession } from '../overlays/index.ts';
import { deleteRowsOfSession } from '../own-tables.ts';
import type { Store } from '../store.ts';

/**
 * Deletes a session with all that the application keeps for it; the number of session rows that were there.
 * Sessions below it stay, as conversations of their own.
 */
export function deleteSessionRows(db: Store, sessionId: string, hasParentColumn: boolean): number {
  deleteSessionContextFolderForSession(db, sessionId);
  deletePromptImageAttachmentsForSession(db, sessionId);
  deleteSessionContinuationForSession(db, sessionId);
  deleteSessionBackgroundExchangesForSession(db, sessionId);
  if (hasParentColumn) {
    db.prepare('UPDATE sessions SET parent_session_id = NULL WHERE parent_session_id = ?').run(sessionId);
  }
  deleteSessionModelOverrideForSession(db, sessionId);
  db.prepare('DELETE FROM messages WHERE session_id = ?').run(sessionId);
  return Number(db.prepare('DELETE FROM sessions WHERE id = ?').run(sessionId).changes);
}

function deleteSessionModelOverrideForSession(db: Store, sessionId: string): void {
  deleteRowsOfSession(db, 'desktop_session_model_overrides', sessionId);
}
