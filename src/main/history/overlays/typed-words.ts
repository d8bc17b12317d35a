import { hash } from 'node:crypto';
import type { PreparedPrompt } from '../../../shared/history/items.ts';
import { normalizeBubbleContentForMatch } from '../../../shared/history/prompt-text.ts';
import { hasTable } from '../columns.ts';
import { deleteRowsOfSessions } from '../own-tables.ts';
import type { Store } from '../store.ts';

const TABLE = 'desktop_typed_words';

/** Tells the prompt among the stored messages, to which the engine may have added references to files. */
const markOf = (prompt: string): string => hash('sha256', normalizeBubbleContentForMatch(prompt));

/** Keeps what the user typed where the engine stores the prompt that was made of it. */
export function persistTypedWords(db: Store, sessionId: string, { prompt, typed }: PreparedPrompt): void {
  db.exec(`CREATE TABLE IF NOT EXISTS ${TABLE} (
    session_id TEXT NOT NULL, prompt_hash TEXT NOT NULL, typed TEXT NOT NULL, PRIMARY KEY (session_id, prompt_hash))`);
  db.prepare(`INSERT OR REPLACE INTO ${TABLE} VALUES (?, ?, ?)`).run(sessionId, markOf(prompt), typed);
}

/**
 * For a session: what the user typed in place of a prompt, if that is known. Prompts go along into the sessions that
 * come after a compression, and into branches.
 */
export function typedWords(db: Store): (sessionId: string) => (prompt: string) => string | undefined {
  if (!hasTable(db, TABLE)) return () => () => undefined;
  const statement = db.prepare(`
    WITH RECURSIVE line(id) AS (
      SELECT ? UNION SELECT s.parent_session_id FROM line JOIN sessions s ON s.id = line.id)
    SELECT prompt_hash, typed FROM ${TABLE} WHERE session_id IN line`);
  return (sessionId) => {
    const known = new Map(statement.all(sessionId).map((row) => [row.prompt_hash, String(row.typed)]));
    return (prompt) => (known.size > 0 ? known.get(markOf(prompt)) : undefined);
  };
}

export function deleteTypedWords(db: Store, sessionIds: readonly string[]): void {
  deleteRowsOfSessions(db, TABLE, sessionIds);
}
