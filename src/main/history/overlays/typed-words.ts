import { hash } from 'node:crypto';
import type { PreparedPrompt } from '../../../shared/history/items.ts';
import { normalizeBubbleContentForMatch } from '../../../shared/history/prompt-text.ts';
import { textOf } from '../../../shared/record.ts';
import { hasTable } from '../columns.ts';
import { deleteRowsOfSessions } from '../own-tables.ts';
import { generateTitle } from '../sessions/title.ts';
import { getDbConnection, inTransaction, type Store } from '../store.ts';
import { openBackgroundSidecar } from './sidecar.ts';

const TABLE = 'desktop_typed_words';

/** Tells the prompt among the stored messages, to which the engine may have added references to files. */
const markOf = (prompt: string): string => hash('sha256', normalizeBubbleContentForMatch(prompt));

export function ensureTypedWordsTable(db: Store): void {
  db.exec(`CREATE TABLE IF NOT EXISTS ${TABLE} (
    session_id TEXT NOT NULL, prompt_hash TEXT NOT NULL, typed TEXT NOT NULL, PRIMARY KEY (session_id, prompt_hash))`);
}

/** Keeps what the user typed where the engine stores the prompt that was made of it. */
export function persistTypedWords(db: Store, sessionId: string, { prompt, typed }: PreparedPrompt): void {
  ensureTypedWordsTable(db);
  db.prepare(`INSERT OR REPLACE INTO ${TABLE} (session_id, prompt_hash, typed) VALUES (?, ?, ?)`).run(
    sessionId,
    markOf(prompt),
    typed,
  );
  // An engine elsewhere may tell no more of a conversation's first prompt than its beginning.
  db.prepare(`INSERT OR IGNORE INTO ${TABLE} (session_id, prompt_hash, typed) VALUES (?, ?, ?)`).run(
    sessionId,
    markOf(generateTitle(prompt, '')),
    typed,
  );
}

/** The same on a machine that only drives an engine elsewhere, and so has no store of its own. */
export function persistTypedWordsWithoutStore(profile: string, sessionId: string, words: PreparedPrompt): void {
  using db = openBackgroundSidecar(false, profile);
  if (db) inTransaction(db, 'write', () => persistTypedWords(db, sessionId, words));
}

/** What was typed in a session, on such a machine. */
export function typedWordsWithoutStore(profile: string, sessionId: string): ReturnType<ReturnType<typeof typedWords>> {
  using db = openBackgroundSidecar(true, profile);
  try {
    if (db) return typedWords(db)(sessionId);
  } catch (error) {
    console.error('[background-sidecar] Failed to load typed words:', error); // The prompt itself stands in their place.
  }
  return () => undefined;
}

/**
 * Conversations of an engine elsewhere have no name but the beginning of their first prompt. This gives the name after
 * what was typed in its place, if that is known.
 */
export function namesAfterTypedWords(profile: string): (sessionId: string, name: string) => string {
  using sidecar = openBackgroundSidecar(true, profile);
  const rows = [sidecar, getDbConnection(true, profile)].flatMap((db) =>
    db && hasTable(db, TABLE) ? db.prepare(`SELECT * FROM ${TABLE}`).all() : [],
  );
  const known = new Map(rows.map((row) => [`${row.session_id} ${row.prompt_hash}`, String(row.typed)]));
  return (sessionId, name) => {
    const typed = known.size > 0 ? known.get(`${sessionId} ${markOf(name)}`) : undefined;
    return typed === undefined ? name : generateTitle(typed, name);
  };
}

/**
 * For a session: what the user typed in place of a prompt, if that is known. Prompts go along into the sessions that
 * come after a compression, and into branches.
 */
export function typedWords(db: Store): (sessionId: string) => (prompt: string) => string | undefined {
  if (!hasTable(db, TABLE)) return () => () => undefined;
  const earlier = 'UNION SELECT s.parent_session_id FROM line JOIN sessions s ON s.id = line.id';
  const statement = db.prepare(`
    WITH RECURSIVE line(id) AS (SELECT ? ${hasTable(db, 'sessions') ? earlier : ''})
    SELECT prompt_hash, typed FROM ${TABLE} WHERE session_id IN line`);
  return (sessionId) => {
    const known = new Map(statement.all(sessionId).map((row) => [row.prompt_hash, String(row.typed)]));
    return (prompt) => (known.size > 0 ? known.get(markOf(prompt)) : undefined);
  };
}

/** Branches take along what was typed for the prompts that they have, before the conversation they came from goes. */
export function handOnTypedWords(db: Store, sessionIds: readonly string[]): void {
  if (!hasTable(db, TABLE)) return;
  const typedIn = typedWords(db);
  const ids = JSON.stringify(sessionIds);
  const branches = db.prepare(`SELECT id FROM sessions WHERE parent_session_id IN (SELECT value FROM json_each(?1))
    AND id NOT IN (SELECT value FROM json_each(?1))`);
  for (const { id } of branches.all(ids)) {
    const typedFor = typedIn(String(id));
    const prompts = db.prepare(`SELECT content FROM messages WHERE session_id = ? AND role = 'user'`).all(id ?? '');
    for (const prompt of prompts.map((row) => textOf(row.content))) {
      const typed = typedFor(prompt);
      if (typed !== undefined) persistTypedWords(db, String(id), { prompt, typed });
    }
  }
}

export function deleteTypedWords(db: Store, sessionIds: readonly string[]): void {
  deleteRowsOfSessions(db, TABLE, sessionIds);
}
