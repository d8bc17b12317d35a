/*
 * Builds a real SQLite `state.db` in a given home and hands tests short ways to fill it.
 * `createEngineStore` makes the folder, runs the schema and returns an object whose methods share
 * one connection and one clock. Rows go straight in through SQL, so a test can set columns by
 * name, and it closes the store itself when done. `structured` is separate from that and only
 * forms the text of a message's content.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';

/** The tables that the engine creates; `old` leaves out everything that an older engine may lack. */
function engineSchema(old = false): string {
  const optional = (sql: string) => (old ? '' : sql);
  // The optional pieces bring their own commas, so the column lists stay valid without them: the
  // one for messages begins with a comma because it comes last. In the newer schema three triggers
  // keep the search table in step, with a message's id as its rowid.
  return `
    PRAGMA journal_mode = WAL;
    CREATE TABLE sessions (
      id TEXT PRIMARY KEY, parent_session_id TEXT REFERENCES sessions(id), source TEXT NOT NULL,
      ${optional('initiator_kind TEXT,')}
      model TEXT, model_config TEXT, title TEXT, started_at REAL NOT NULL, ended_at REAL, end_reason TEXT,
      ${optional('last_activity_at REAL, system_prompt_hash TEXT,')}
      message_count INTEGER NOT NULL DEFAULT 0, archived INTEGER NOT NULL DEFAULT 0);
    CREATE INDEX idx_sessions_parent ON sessions(parent_session_id);
    CREATE TABLE messages (
      id INTEGER PRIMARY KEY AUTOINCREMENT, session_id TEXT NOT NULL REFERENCES sessions(id), role TEXT NOT NULL,
      content TEXT, timestamp REAL NOT NULL, tool_call_id TEXT, tool_calls TEXT, tool_name TEXT,
      reasoning TEXT, reasoning_content TEXT, reasoning_details TEXT
      ${optional(', display_kind TEXT, display_metadata TEXT, active INTEGER NOT NULL DEFAULT 1')});
    CREATE INDEX idx_messages_session ON messages(session_id, timestamp, id);
    ${optional(`
      CREATE VIRTUAL TABLE messages_fts USING fts5(content);
      CREATE TRIGGER messages_fts_i AFTER INSERT ON messages BEGIN
        INSERT INTO messages_fts(rowid, content) VALUES (new.id, coalesce(new.content, '')); END;
      CREATE TRIGGER messages_fts_u AFTER UPDATE OF content ON messages BEGIN
        UPDATE messages_fts SET content = coalesce(new.content, '') WHERE rowid = new.id; END;
      CREATE TRIGGER messages_fts_d AFTER DELETE ON messages BEGIN
        DELETE FROM messages_fts WHERE rowid = old.id; END;`)}`;
}

type Row = Record<string, SQLInputValue>;

export interface EngineStore {
  db: DatabaseSync;
  /** Stores a session that began at `started_at` (1000 unless given) and returns its id. */
  session(id: string, row?: Row): string;
  /** Stores a message a second after the previous one and returns its id. */
  message(sessionId: string, role: string, content: string | null, row?: Row): number;
  close(): void;
}

/** Writes a `state.db` as the engine does. */
export function createEngineStore(home: string, { old = false } = {}): EngineStore {
  mkdirSync(home, { recursive: true });
  // With foreign keys enforced, a message or a child could not be stored before the session it
  // refers to.
  const db = new DatabaseSync(join(home, 'state.db'), { enableForeignKeyConstraints: false });
  db.exec(engineSchema(old));
  let clock = 1000;

  // Columns come from the row's keys: `{ id, source }` gives `(id,source) VALUES (?,?)`. Values
  // are bound but names go in as they are, so an unknown column fails in SQLite.
  const insert = (table: string, row: Row): number => {
    const names = Object.keys(row);
    const sql = `INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')})`;
    return Number(db.prepare(sql).run(...Object.values(row)).lastInsertRowid);
  };
  return {
    db,
    session(id, row = {}) {
      // The given row is spread last, so it replaces the defaults.
      insert('sessions', { id, source: 'desktop', started_at: 1000, ...row });
      return id;
    },
    message(sessionId, role, content, row = {}) {
      // One clock serves all sessions of the store: the first message gets 1001, the next 1002,
      // whichever sessions they belong to. A `timestamp` in the row wins, but the clock still
      // moves on.
      clock += 1;
      const id = insert('messages', { session_id: sessionId, role, content, timestamp: clock, ...row });
      // Counts messages of every role; where the session has no row, this changes nothing.
      db.prepare('UPDATE sessions SET message_count = message_count + 1 WHERE id = ?').run(sessionId);
      return id;
    },
    close: () => db.close(),
  };
}

/** What the engine writes before a JSON list of parts. */
export const structured = (parts: unknown): string => `\0json:${JSON.stringify(parts)}`;
