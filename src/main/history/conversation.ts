import { decodeContent } from './messages/index.ts';
import { earlierSegments, latestSegment } from './sessions/lineage.ts';
import { firstPromptsSql } from './sql/index.ts';
import { getDbConnection, type Store } from './store.ts';

interface ConversationPart {
  sessionId: string;
  /** The turn that ran when this session was compressed went along, and stands in the next one too. */
  lastTurnWentAlong: boolean;
  /** What the user first said in it. */
  firstPrompt: string;
}

/** The stored sessions of the local conversation that this one belongs to, the oldest first. */
export function partsOfConversation(sessionId: string, profile: string): ConversationPart[] {
  const db = getDbConnection(true, profile);
  if (!db) return [{ sessionId, lastTurnWentAlong: false, firstPrompt: '' }];
  const latest = latestSegment(db)(sessionId);
  const ids = [latest, ...earlierSegments(db)(latest).map(({ id }) => id)].reverse();
  const prompt = db.prepare(`SELECT id, content ${firstPromptsSql('NULL')} LIMIT 1`);
  return ids.map((id, at) => {
    const next = ids[at + 1];
    const first = prompt.get(id);
    return {
      sessionId: id,
      lastTurnWentAlong: next !== undefined && wentAlong(db, id, next),
      firstPrompt: first ? decodeContent(String(first.content), Number(first.id)).text : '',
    };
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
