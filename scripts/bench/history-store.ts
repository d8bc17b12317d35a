import { createEngineStore } from '../../src/main/history/engine-store.fixture.ts';

export const CONVERSATIONS = 40_000;
export const MESSAGES = 500_000;
/** The conversation that the trial opens. */
export const LONG = { id: 'conversation-long', messages: 3000 };
/** Each stands in one old message only. */
export const RARE = { word: 'quetzalcoatl', chinese: '花园计划' };

/** A store as years of daily use leave it: the same on every run, so that two runs can be compared. */
export function fillStore(home: string): void {
  const random = seeded(7);
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() ** 3 * list.length)] as T;
  const words = Array.from({ length: 8000 }, (_, n) => word(n));
  const text = (length: number) => Array.from({ length }, () => pick(words)).join(' ');

  const { db, close } = createEngineStore(home);
  const session = db.prepare(`INSERT INTO sessions
    (id, parent_session_id, source, initiator_kind, model, model_config, title, started_at, ended_at, end_reason, message_count)
    VALUES (?, ?, 'desktop', 'desktop_user', 'm1', ?, ?, ?, ?, ?, ?)`);
  const message = db.prepare(`INSERT INTO messages
    (session_id, role, content, timestamp, tool_call_id, tool_calls, tool_name) VALUES (?, ?, ?, ?, ?, ?, ?)`);
  const route = JSON.stringify({
    route: { provider: 'custom:lab', model: 'm1', base_url: 'http://127.0.0.1:8000/v1' },
  });

  // The text index takes everything at once in a fraction of the time that row after row takes.
  const triggers = db.prepare(`SELECT name, sql FROM sqlite_master WHERE type = 'trigger'`).all();
  for (const { name } of triggers) db.exec(`DROP TRIGGER ${name}`);
  db.exec('PRAGMA synchronous = OFF; BEGIN');
  const perConversation = (MESSAGES - LONG.messages) / (CONVERSATIONS - 1);
  let clock = 1_700_000_000;
  let written = 0;
  for (let n = 0; n < CONVERSATIONS; n++) {
    const long = n === CONVERSATIONS - 100;
    const id = long ? LONG.id : `conversation-${n}`;
    const count = long ? LONG.messages : Math.floor((n + 1) * perConversation) - Math.floor(n * perConversation);
    // Every tenth conversation was compressed once, and the next one goes on with it.
    const compressed = n % 10 === 3;
    const parent = n % 10 === 4 ? `conversation-${n - 1}` : null;
    session.run(
      id,
      parent,
      route,
      text(5),
      clock,
      compressed ? clock + count : null,
      compressed ? 'compression' : null,
      count,
    );
    for (let m = 0; m < count && written < MESSAGES; m++, written++) {
      clock += 1;
      const call = `call_${m}`;
      if (m % 4 === 0) message.run(id, 'user', text(12), clock, null, null, null);
      else if (m % 4 === 1) message.run(id, 'assistant', text(8), clock, null, toolCalls(call), null);
      else if (m % 4 === 2) message.run(id, 'tool', fileResult(text(90)), clock, call, null, 'read_file');
      else message.run(id, 'assistant', text(70), clock, null, null, null);
    }
    if (n === 500) message.run(id, 'user', `${RARE.word} 请看我的${RARE.chinese}。`, clock, null, null, null);
    clock += 60;
  }
  db.exec('INSERT INTO messages_fts (rowid, content) SELECT id, content FROM messages');
  for (const { sql } of triggers) db.exec(String(sql));
  db.exec('COMMIT');
  close();
}

const toolCalls = (id: string): string =>
  JSON.stringify([{ id, type: 'function', function: { name: 'read_file', arguments: '{"path":"src/a.txt"}' } }]);

const fileResult = (content: string): string =>
  JSON.stringify({ content, total_lines: 3, file_size: 600, truncated: false, is_binary: false, is_image: false });

function word(n: number): string {
  const syllables = ['ka', 'lo', 'mi', 'ne', 'ru', 'sa', 'ti', 'vo', 'zen', 'dor', 'fal', 'gim'];
  let text = '';
  for (let rest = n + 12; rest > 0; rest = Math.floor(rest / 12)) text += syllables[rest % 12];
  return text;
}

/** Repeatable random numbers from 0 to 1. */
function seeded(state: number): () => number {
  return () => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff;
    return state / 0x7fffffff;
  };
}
