/** Stored conversations, through the channels that the page calls, against the bare SQL that fetches the same rows. */
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { fileURLToPath } from 'node:url';
import { closeDbConnection } from '../../src/main/history/index.ts';
import { openHistoryPage } from '../../src/main/history/page.fixture.ts';
import { CONVERSATIONS, fillStore, LONG, MESSAGES } from './history-store.ts';
import { byTurns, type Measured, milliseconds, report } from './measured.ts';

const RUNS = 15;
const WORDS = 'mineru kalo';

async function measureHistory(): Promise<Measured[]> {
  process.env.OSTREL_HOME = storeHome();
  const page = openHistoryPage();
  const db = new DatabaseSync(join(storeHome(), 'state.db'), { readOnly: true });
  await page['sync-session-cache']();
  const found = await page['search-sessions'](WORDS);
  const oldest = Math.min(...found.map((hit) => hit.startedAt));

  const newest = 'SELECT id, title, source, model, started_at, message_count FROM sessions ORDER BY started_at DESC';
  const matches = `SELECT m.id, m.session_id, m.content FROM messages_fts f CROSS JOIN messages m ON m.id = f.rowid
    WHERE messages_fts MATCH ? AND m.timestamp >= ? ORDER BY f.rowid DESC`;
  const messages = 'SELECT * FROM messages WHERE session_id = ? ORDER BY timestamp, id';
  const trials: [what: string, ours: () => Promise<unknown>, bare: () => unknown][] = [
    ['first page of the list', () => page['list-cached-sessions'](50), () => db.prepare(`${newest} LIMIT 50`).all()],
    ['the same from the store', () => page['list-sessions'](50), () => db.prepare(`${newest} LIMIT 50`).all()],
    [
      `search for “${WORDS}”`,
      () => page['search-sessions'](WORDS),
      () => db.prepare(matches).all(WORDS.replace(/\w+/g, '"$&"*'), oldest),
    ],
    [
      `opening ${LONG.messages} messages`,
      () => page['get-session-messages-slice'](LONG.id),
      () => db.prepare(messages).all(LONG.id),
    ],
    ['all of them at once', () => page['get-session-messages'](LONG.id), () => db.prepare(messages).all(LONG.id)],
  ];
  const measured: Measured[] = [];
  for (const [what, ours, bare] of trials) {
    const figures = await byTurns(
      RUNS,
      () => milliseconds(ours),
      () => milliseconds(bare),
    );
    measured.push({ what: `${what} (bare SQL)`, ...figures, aim: { times: 2 } });
  }
  db.close();
  closeDbConnection();
  return measured;
}

/** Filling it takes a while, so it is kept for the next run. */
function storeHome(): string {
  const data = fileURLToPath(new URL('../../node_modules/.cache/bench', import.meta.url));
  const home = join(data, `history-${CONVERSATIONS}-${MESSAGES}`);
  if (existsSync(home)) return home;
  const half = `${home}.part`;
  rmSync(half, { recursive: true, force: true });
  mkdirSync(data, { recursive: true });
  fillStore(half);
  renameSync(half, home);
  return home;
}

report(await measureHistory());
