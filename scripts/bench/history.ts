/** Stored conversations, through the channels that the page calls, against the bare SQL that fetches the same rows. */
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { closeDbConnection, settleHistory } from '../../src/main/history/index.ts';
import { openHistoryPage } from '../../src/main/history/page.fixture.ts';
import { CONVERSATIONS, fillStore, LONG, MESSAGES, RARE } from './history-store.ts';
import { byTurns, type Measured, milliseconds, report } from './measured.ts';

const RUNS = 15;
const WORDS = 'mineru kalo';

async function measureHistory(): Promise<Measured[]> {
  process.env.OSTREL_HOME = storeHome();
  const page = openHistoryPage();
  const db = new DatabaseSync(join(storeHome(), 'state.db'), { readOnly: true });
  const firstSync = await longestStall(() => page['sync-session-cache']('default', 'history', 51));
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
  const ids = (await page['list-cached-sessions'](1000)).map((row) => row.id);
  const calls: [what: string, call: () => Promise<unknown>][] = [
    ['a rename', () => page['update-session-title'](LONG.id, `Long ${Date.now()}`)],
    ['the sync after it', () => page['sync-session-cache']('default', 'history', 51)],
    ['an empty filter', () => page['list-cached-sessions'](51, 0, 'default', 'channels')],
    ['the owners of 1000 rows', () => page['get-session-deletion-ownership'](ids)],
    ...['kalo', RARE.word, RARE.chinese].map((word): [string, () => Promise<unknown>] => [
      `search for “${word}”`,
      () => page['search-sessions'](word),
    ]),
    ['writing the cache file', settleHistory],
  ];
  const stall = (what: string, ours: number) => ({
    what: `longest stall: ${what}`,
    ours,
    floor: 0,
    aim: { atMost: 50 },
  });
  measured.push(stall('the first sync', firstSync));
  for (const [what, call] of calls) measured.push(stall(what, await longestStall(call)));
  db.close();
  closeDbConnection();
  return measured;
}

/** For how long at most the work kept the process from everything else. */
async function longestStall(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  await wait(5);
  await work();
  await wait(5);
  delays.disable();
  return delays.max / 1e6;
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
