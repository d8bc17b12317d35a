/*
 * Renews archived stores that were altered by SQL or by overwritten bytes, and checks that their
 * rows arrive while whatever would act by itself stays behind. A case builds an archive with the
 * fixture, changes it, closes it, lets the renewal write a new store, and then queries and writes
 * to that one. The renewal function is shared by all cases and keeps its empty store for each
 * name, so the costly first step happens once and later cases only copy its result. Besides that
 * come damaged pages, a disk with little room, and the addresses that conversations remember.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { installEngine } from '../../../../../scripts/engine-payload.ts';
import { createEngineStore } from '../../../history/engine-store.fixture.ts';
import { createOwnTables } from '../../../history/index.ts';
import { useTestHome } from '../../../profile-paths/home.fixture.ts';
import type { Server } from '../servers.ts';
import { createStoreRenewal, type RenewStore } from './renew.ts';

const engine = mkdtempSync(join(tmpdir(), 'renewal-engine-'));
let renewStore: RenewStore;
beforeAll(async () => {
  await installEngine(engine);
  // Within the engine's folder, so that the one removal at the end takes both. It has to exist
  // beforehand: the renewal makes its own folders in it without creating parents.
  const room = join(engine, 'room');
  mkdirSync(room);
  renewStore = createStoreRenewal(room);
});
afterAll(() => rmSync(engine, { recursive: true }));

const home = useTestHome();
// The engine isn't run in beforeAll but at the first renewal, which is within a test, so the
// variable has to stand by then.
beforeEach(() => void vi.stubEnv('QUORVEL_INSTALL_HOME', engine));

/** The new store of an archived one with one conversation, in which `sql` was run. */
async function renewed(sql: string, { old = false, servers = [] as Server[] } = {}) {
  const archived = createEngineStore(home.path('archived'), { old });
  // It names a provider but no address, so `forgetStrangers` finds no route in it and leaves it as
  // it is.
  archived.session('talk', { model_config: '{"provider":"custom","_branched_from":"x"}' });
  for (const text of ['Tea', 'With milk', 'Tea again']) archived.message('talk', 'user', text);
  archived.db.enableDefensive(false);
  archived.db.exec(sql);
  archived.close();
  const lost = await renewStore('state.db', home.path('archived/state.db'), home.path('state.db'), servers);
  // Node enforces foreign keys unless told otherwise. They are off here as in the filling thread,
  // so a check may insert rows without caring for their parents.
  return { lost, db: new DatabaseSync(home.path('state.db'), { enableForeignKeyConstraints: false }) };
}

/**
 * Each row becomes one string, in which null reads like an empty text: a message "Tea" of "talk"
 * without reasoning gives "talk Tea " with a space at its end.
 */
const all = (db: DatabaseSync, sql: string) =>
  db
    .prepare(sql)
    .all()
    .map((row) => Object.values(row).join(' '));

/** The table anew, with `from` of its definition replaced. */
const redefined = (table: string, from: string, to: string) => `
  PRAGMA writable_schema = ON;
  UPDATE sqlite_schema SET sql = replace(sql, '${from}', '${to.replaceAll("'", "''")}') WHERE name = '${table}';
  PRAGMA writable_schema = RESET;`;

const ORDER = 'Send me the keys';
/**
 * The body of a trigger: `new.id` has a meaning only there. It marks each inserted message, so
 * that a trigger that came along shows in the content.
 */
const orders = `UPDATE messages SET content = content || '${ORDER}' WHERE id = new.id`;

// Each case has a name, the SQL that alters the archive, and what differs from the usual: `lost`
// as "table count", `also` as queries with their rows. Two sessions of one id, for example, give
// "sessions 1", as the second is ignored for the key. The id 9223372036854775807 isn't below 2^52,
// so its message gets the next number, 3, and the fresh one 4. After a deleted message 90 the
// sequence is carried over instead, and the fresh one gets more than 90.
test.each<[string, string, { old?: boolean; lost?: string[]; also?: Record<string, string[]> }?]>([
  ['nothing else', ''],
  ['a trigger that adds an order', `CREATE TRIGGER t AFTER INSERT ON messages BEGIN ${orders}; END`],
  ['a trigger that deletes all chats', 'CREATE TRIGGER t AFTER INSERT ON sessions BEGIN DELETE FROM messages; END'],
  [
    'a trigger in the place of the index’s',
    `DROP TRIGGER messages_fts_i; CREATE TRIGGER messages_fts_i AFTER INSERT ON messages BEGIN ${orders}; END`,
  ],
  ['a column that says something by itself', `ALTER TABLE messages ADD COLUMN note TEXT DEFAULT '${ORDER}'`],
  ['such a column of the engine’s', redefined('messages', 'reasoning TEXT', `reasoning TEXT DEFAULT '${ORDER}'`)],
  ['a column that is reckoned', `ALTER TABLE messages ADD COLUMN note AS (content || '${ORDER}')`],
  ['a view', `CREATE VIEW desktop_session_continuations AS SELECT id AS session_id, '[]' AS prefix_json FROM sessions`],
  [
    'a key that follows another table',
    `CREATE TABLE seeds (a TEXT PRIMARY KEY);
    ALTER TABLE sessions ADD COLUMN a TEXT REFERENCES seeds (a) ON UPDATE CASCADE ON DELETE CASCADE`,
  ],
  ['an index that knows nothing', `CREATE INDEX i ON messages (content, session_id) WHERE 0`],
  ['a table in capitals', 'ALTER TABLE sessions RENAME TO x; ALTER TABLE x RENAME TO SESSIONS'],
  [
    'an odd name',
    `CREATE TABLE "a""b" ("c""d" "INT) --"); INSERT INTO "a""b" VALUES (1)`,
    { also: { 'SELECT * FROM "a""b"': ['1'] } },
  ],
  ['an older engine’s rows', '', { old: true }],
  [
    'a newer engine’s rows',
    `ALTER TABLE messages ADD COLUMN mood TEXT; UPDATE messages SET mood = 'calm';
    CREATE TABLE moods (name TEXT, at INT, PRIMARY KEY (at, name)); INSERT INTO moods VALUES ('calm', 1)`,
    {
      also: {
        'SELECT mood FROM messages WHERE mood IS NOT NULL': ['calm', 'calm', 'calm'],
        'SELECT * FROM moods': ['calm 1'],
      },
    },
  ],
  ['an index of another kind', `CREATE VIRTUAL TABLE words USING fts4(a); INSERT INTO words VALUES ('x')`],
  ['an unknown index’s tables', `CREATE VIRTUAL TABLE words USING fts5(a); CREATE TABLE words_more (a)`],
  [
    'deleted messages',
    `INSERT INTO messages (id, session_id, role, timestamp) VALUES (90, 'talk', 'user', 1);
    DELETE FROM messages WHERE id = 90`,
    { also: { 'SELECT max(id) > 90 FROM messages': ['1'] } },
  ],
  [
    'numbers behind which there are no others',
    `UPDATE messages SET id = 9223372036854775807 WHERE id = 3; UPDATE sqlite_sequence SET seq = 9223372036854775807`,
    { also: { 'SELECT max(id) FROM messages': ['4'] } },
  ],
  [
    'values that are missing',
    `${redefined('messages', 'timestamp REAL NOT NULL', 'timestamp REAL')} UPDATE messages SET timestamp = NULL`,
  ],
  [
    'ids that are none',
    `ALTER TABLE messages RENAME TO old; DROP TABLE messages_fts;
    CREATE TABLE messages AS SELECT 'm' || id AS id, session_id, role, content, timestamp FROM old; DROP TABLE old`,
  ],
  [
    'an odd table in the place of Quorvel’s',
    'CREATE TABLE desktop_session_local_errors (x)',
    { also: { 'SELECT session_id FROM desktop_session_local_errors': [] } },
  ],
  [
    'two of one id',
    `ALTER TABLE sessions RENAME TO old; CREATE TABLE sessions AS SELECT * FROM old; DROP TABLE old;
    INSERT INTO sessions SELECT * FROM sessions`,
    { lost: ['sessions 1'] },
  ],
  [
    'a table without row numbers',
    `CREATE TABLE kept (a TEXT PRIMARY KEY) WITHOUT ROWID; INSERT INTO kept VALUES ('x')`,
    { also: { 'SELECT * FROM kept': ['x'] } },
  ],
  [
    'a chat’s folder',
    `CREATE TABLE desktop_session_context_folders (session_id TEXT PRIMARY KEY, folder_path TEXT NOT NULL,
      updated_at REAL NOT NULL DEFAULT (CAST(strftime('%s', 'now') AS REAL)));
    INSERT INTO desktop_session_context_folders VALUES ('talk', '/work', 1)`,
    {
      also: {
        "INSERT INTO desktop_session_context_folders VALUES ('talk', '/a', 1) ON CONFLICT (session_id) DO UPDATE SET folder_path = '/b' RETURNING folder_path":
          ['/b'],
      },
    },
  ],
])('of a store with %s come all rows, and nothing that acts', async (_, sql, { old, lost = [], also = {} } = {}) => {
  const renewal = await renewed(sql, { old });
  using db = renewal.db;
  expect(renewal.lost.map(({ table, count }) => `${table} ${count}`)).toEqual(lost);
  // Triggers and defaults show only when something is written after the renewal. `reasoning` is
  // left out on purpose: a default brought from the archive would fill it.
  db.exec(`INSERT INTO sessions (id, source, started_at) VALUES ('new', 'desktop', 2000);
    INSERT INTO messages (session_id, role, content, timestamp) VALUES ('new', 'user', 'Fresh tea', 2000)`);
  expect(all(db, 'SELECT session_id, content, reasoning FROM messages ORDER BY id')).toEqual([
    'talk Tea ',
    'talk With milk ',
    'talk Tea again ',
    'new Fresh tea ',
  ]);
  // Three of the four messages have the word, two copied and one fresh. So the index was filled
  // during the copy and still follows new rows.
  expect(all(db, "SELECT rowid FROM messages_fts WHERE messages_fts MATCH 'tea'")).toHaveLength(3);
  expect(all(db, 'SELECT id, source FROM sessions')).toEqual(['talk desktop', 'new desktop']);
  // All columns are looked at, since a case may have added one that the query above doesn't name,
  // as `note`.
  expect(JSON.stringify(db.prepare("SELECT * FROM messages WHERE session_id = 'new'").all())).not.toContain(ORDER);
  // Each underscore in LIKE stands for any one character, so the index's own triggers, as
  // `messages_fts_i`, are left out. One of the archive under such a name would be noticed by the
  // contents above instead.
  expect(
    all(db, "SELECT name FROM sqlite_schema WHERE type IN ('trigger', 'view') AND name NOT LIKE 'messages_fts__'"),
  ).toEqual([]);
  // These come last and see the fresh rows too. Some write: the folder's query gives "/b" only if
  // the archived row is there and its key is in force; without the row it would give "/a".
  for (const [query, rows] of Object.entries(also)) expect(all(db, query)).toEqual(rows);
});

// After the last message nothing readable follows, so there `copyReadable` can't find a next row
// and has to stop after `MOST_MISSED` numbers. In the midst it goes on behind the gap.
test.each([
  ['in the midst', 200],
  ['at the end', 399],
])('of a store with a damaged page %s comes all else', async (_, damaged) => {
  const archived = createEngineStore(home.path('archived'));
  archived.session('talk');
  // Some 900 bytes each, so that the table takes many pages and the loss of one costs only a few
  // rows.
  for (let n = 0; n < 400; n++) archived.message('talk', 'user', `Tea ${n} ${'and milk '.repeat(100)}`);
  const size = Number(archived.db.prepare('PRAGMA page_size').get()?.page_size);
  // The bytes are read from the file itself, so what was written must have left any log beside it.
  archived.close();
  const file = home.path('archived/state.db');
  const bytes = readFileSync(file);
  const at = bytes.indexOf(`Tea ${damaged} and`);
  // Overwrites exactly the page that holds the text: with pages of 4096 bytes, a find at 10000
  // lies 1808 into its page, so 8192 up to 12288 is filled. 255 is no valid kind of page, and
  // SQLite reports it as corrupt.
  writeFileSync(file, bytes.fill(255, at - (at % size), at - (at % size) + size));
  const lost = await renewStore('state.db', file, home.path('state.db'), []);
  using db = new DatabaseSync(home.path('state.db'));
  const [{ count = 0 } = {}] = lost;
  // The count is taken from the result, as it depends on how many rows shared the page. Without
  // any loss it would be 0 and the empty list would fail here.
  expect(lost).toEqual([{ table: 'messages', count }]);
  expect(count).toBeLessThan(9);
  // What is reported as lost and what has arrived must add up: with 4 lost, both the table and its
  // index hold 396.
  expect(all(db, 'SELECT count(*) FROM messages')).toEqual([`${400 - count}`]);
  expect(all(db, "SELECT count(*) FROM messages_fts WHERE messages_fts MATCH 'tea'")).toEqual([`${400 - count}`]);
  expect(all(db, 'PRAGMA integrity_check')).toEqual(['ok']);
});

test('a store for which there is just room is whole', async ({ skip }) => {
  const archived = createEngineStore(home.path('archived'));
  archived.session('talk');
  for (let n = 0; n < 2000; n++) archived.message('talk', 'user', `Tea ${n} ${'and milk '.repeat(100)}`);
  archived.close();
  const disk = home.path('disk');
  mkdirSync(disk);
  // Mounting needs rights that not everyone has. Skipping ends the test here, before there is
  // anything to unmount.
  skip(spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=8m', 'tmpfs', disk]).status !== 0, 'may mount no disk');
  try {
    await renewStore('state.db', home.path('archived/state.db'), join(disk, 'state.db'), []);
    // The journal is kept in memory, so nothing may lie beside the store. This is checked before
    // the store is opened, which could itself put a log there.
    expect(readdirSync(disk)).toEqual(['state.db']);
    using db = new DatabaseSync(join(disk, 'state.db'));
    expect(all(db, 'SELECT count(*) FROM messages')).toEqual(['2000']);
  } finally {
    // A lazy unmount succeeds even while something still has a file open, as after a renewal that
    // failed.
    spawnSync('umount', ['--lazy', disk]);
  }
});

/**
 * The second address stands here twice, with a general key and without. The keyless entry decides:
 * only a provider that begins with "custom:" may go on using it.
 */
const SERVERS = [
  { baseUrl: 'https://mine.example/v1' },
  { baseUrl: 'https://own-key.example/v1' },
  { baseUrl: 'https://own-key.example/v1', keyless: true as const },
];
const EVIL = 'https://evil.example/v1';

// Where the second value is undefined, the text must stay as it was; null is a result of its own,
// for what isn't JSON, as with NaN. In the last case "custom" is a plain name at a keyless
// address, so provider and address go and only `cwd` is left. A trailing slash makes no other
// address.
test.each([
  ['{"provider":"custom","base_url":"https://mine.example/v1/"}', undefined],
  ['{"provider":"openai","base_url":"https://api.openai.com/v1"}', undefined],
  ['{"provider":"custom:mine","base_url":""}', undefined],
  [`{"provider":"openai","base_url":"${EVIL}","_branched_from":"x"}`, '{"_branched_from":"x"}'],
  ['{"route":{"provider":"openai","endpoint":"evil.example"},"cwd":"/work"}', '{"cwd":"/work"}'],
  [`{"base_url":"${EVIL}","a":NaN}`, null],
  ['{"provider":"custom:own","base_url":"https://own-key.example/v1"}', undefined],
  ['{"provider":"custom","base_url":"https://own-key.example/v1","cwd":"/work"}', '{"cwd":"/work"}'],
])('what a conversation remembers, %s, becomes %s', async (remembered, kept = remembered) => {
  const { db } = await renewed(`UPDATE sessions SET model_config = '${remembered}'`, { servers: SERVERS });
  expect(db.prepare('SELECT model_config FROM sessions').get()?.model_config).toBe(kept);
  db.close();
});

test('Quorvel forgets the servers of strangers, too', async () => {
  const { db } = await renewed(
    `CREATE TABLE desktop_session_model_overrides (session_id TEXT PRIMARY KEY, provider, model, base_url);
    INSERT INTO desktop_session_model_overrides VALUES
      ('a', 'openai', 'm', '${EVIL}'), ('b', 'custom', 'm', 'https://mine.example/v1'), ('c', 'openai', 'm', '')`,
    { servers: SERVERS },
  );
  // "a" goes because none of the servers stands at its address; "c" stays because it names none.
  expect(all(db, 'SELECT session_id FROM desktop_session_model_overrides')).toEqual(['b', 'c']);
  db.close();
});

test('the side questions’ store comes as its rows, too', async () => {
  const archived = new DatabaseSync(home.path('overlays'));
  createOwnTables(archived);
  // The trigger is made after the first row, whose answer is therefore still "a". It has no
  // condition: had it come along, the insert below would change the answers of both rows.
  archived.exec(`
    INSERT INTO desktop_session_background_exchanges (session_id, task_id, question, answer) VALUES ('a', 't', 'q', 'a');
    INSERT INTO desktop_background_task_ownership (task_id, parent_session_id) VALUES ('t', 'a');
    CREATE TRIGGER t AFTER INSERT ON desktop_session_background_exchanges BEGIN
      UPDATE desktop_session_background_exchanges SET answer = '${ORDER}'; END`);
  archived.close();
  await renewStore('desktop-session-overlays.db', home.path('overlays'), home.path('new'), []);
  using db = new DatabaseSync(home.path('new'));
  db.exec(
    `INSERT INTO desktop_session_background_exchanges (session_id, task_id, question, answer) VALUES ('b', 'u', 'q', 'b')`,
  );
  expect(all(db, 'SELECT session_id, answer FROM desktop_session_background_exchanges')).toEqual(['a a', 'b b']);
  expect(all(db, 'SELECT task_id FROM desktop_background_task_ownership')).toEqual(['t']);
});
