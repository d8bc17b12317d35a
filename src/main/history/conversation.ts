import { earlierSegments, latestSegment } from './sessions/lineage.ts';
import { getDbConnection, type Store } from './store.ts';

interface ConversationPart {
  sessionId: string;
  /** The turn that ran when this session was compressed went along, and stands in the next one too. */
  lastTurnWentAlong: boolean;
}

/** The stored sessions of the local conversation that this one belongs to, the oldest first. */
export function partsOfConversation(sessionId: string, profile: string): ConversationPart[] {
  const db = getDbConnection(true, profile);
  if (!db) return [{ sessionId, lastTurnWentAlong: false }];
  const latest = latestSegment(db)(sessionId);
  const ids = [latest, ...earlierSegments(db)(latest).map(({ id }) => id)].reverse();
  return ids.map((id, at) => {
    const next = ids[at + 1];
    return { sessionId: id, lastTurnWentAlong: next !== undefined && wentAlong(db, id, next) };
  });
}

/** The summary comes first in the next session, and a turn that went along right behind it. */
function wentAlong(db: Store, sessionId: string, next: string): boolean {
  const prompt = db.prepare(`SELECT content FROM messages WHERE session_id = ? AND role = 'user'
    ORDER BY timestamp DESC, id DESC LIMIT 1`);
  const second = db.prepare(`SELECT role, content FROM messages WHERE session_id = ?
    ORDER BY timestamp, id LIMIT 1 OFFSET 1`);
  const [last, first] = [prompt.get(sessionId), second.get(next)];
  return last !== undefined && first?.role === 'user' && first.content === last.content;
}
