-- Usage has no foreign key: it outlives its session. Tables named desktop_* are the application's own.
PRAGMA journal_mode = WAL;
PRAGMA foreign_keys = ON;
CREATE TABLE IF NOT EXISTS sessions (
  id TEXT PRIMARY KEY, parent_session_id TEXT REFERENCES sessions(id), source TEXT NOT NULL,
  initiator_kind TEXT,
  model TEXT, model_config TEXT,
  title TEXT, started_at REAL NOT NULL, ended_at REAL, end_reason TEXT,
  last_activity_at REAL,
  message_count INTEGER NOT NULL DEFAULT 0,
  system_prompt_hash TEXT,
  archived INTEGER NOT NULL DEFAULT 0);
CREATE INDEX IF NOT EXISTS idx_sessions_parent ON sessions(parent_session_id);
CREATE TABLE IF NOT EXISTS messages (
  id INTEGER PRIMARY KEY AUTOINCREMENT, session_id TEXT NOT NULL REFERENCES sessions(id), role TEXT NOT NULL,
  content TEXT, timestamp REAL NOT NULL,
  tool_call_id TEXT, tool_calls TEXT, tool_name TEXT,
  reasoning TEXT, reasoning_content TEXT, reasoning_details TEXT,
  display_kind TEXT, display_metadata TEXT,
  platform_message_id TEXT,
  active INTEGER NOT NULL DEFAULT 1);
CREATE INDEX IF NOT EXISTS idx_messages_session ON messages(session_id, timestamp, id);
CREATE VIRTUAL TABLE IF NOT EXISTS messages_fts USING fts5(content);
CREATE TRIGGER IF NOT EXISTS messages_fts_i AFTER INSERT ON messages BEGIN
  INSERT INTO messages_fts(rowid, content) VALUES (new.id, coalesce(new.content, '')); END;
CREATE TRIGGER IF NOT EXISTS messages_fts_u AFTER UPDATE OF content ON messages BEGIN
  UPDATE messages_fts SET content = coalesce(new.content, '') WHERE rowid = new.id; END;
CREATE TRIGGER IF NOT EXISTS messages_fts_d AFTER DELETE ON messages BEGIN
  DELETE FROM messages_fts WHERE rowid = old.id; END;
CREATE TABLE IF NOT EXISTS system_prompts (hash TEXT PRIMARY KEY, content TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS session_model_usage (
  session_id TEXT NOT NULL, model TEXT NOT NULL,
  billing_provider TEXT NOT NULL DEFAULT '', billing_base_url TEXT NOT NULL DEFAULT '',
  billing_mode TEXT NOT NULL DEFAULT '', task TEXT NOT NULL DEFAULT '',
  input_tokens INTEGER NOT NULL DEFAULT 0, cache_read_tokens INTEGER NOT NULL DEFAULT 0,
  cache_write_tokens INTEGER NOT NULL DEFAULT 0, output_tokens INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (session_id, model, billing_provider, billing_base_url, billing_mode, task));
