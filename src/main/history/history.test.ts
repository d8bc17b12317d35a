/*
 * Runs the history handlers against real SQLite stores in a temporary home, one fresh home for
 * each test. The tests write as the engine would through `engine`, call the channels through
 * `page`, and then compare the answers, the rows or the raw bytes on the disk. A call to `titles`
 * or `sync-session-cache` reads the list anew and also resumes unfinished deletions, while
 * `list-cached-sessions` shows what the cache holds. Work that goes on in the background is
 * awaited with `settleHistory` before files are examined. Several tests hold the engine's write
 * lock or damage files on purpose to see that a failure is reported and stays confined.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { backup, DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { HistoryItem } from '../../shared/history/items.ts';
import { attachmentHandlers } from '../attachments/index.ts';
import { eraseFromCopies } from './deletion/erase-copies.ts';
import { createEngineStore, type EngineStore, structured } from './engine-store.fixture.ts';
import {
  closeDbConnection,
  createOwnTables,
  findRuinedStore,
  namesAfterTypedWords,
  persistPromptImageAttachments,
  settleHistory,
} from './index.ts';
import { ensureBackgroundSidecarSchema } from './overlays/sidecar.ts';
import { type HistoryPage, openHistoryPage } from './page.fixture.ts';

// With `spy` the real function keeps running, but a single test can make one call fail, as the
// deletion of copies does below.
vi.mock(import('./deletion/erase-copies.ts'), { spy: true });

let home: string;
let engine: EngineStore;
let page: HistoryPage;

// The environment has to point at the new home before the store and the page are made. Expected
// errors are kept out of the test output.
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'history-'));
  vi.stubEnv('OSTREL_HOME', home);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  engine = createEngineStore(home);
  page = openHistoryPage();
});
afterEach(async () => {
  // The order matters: pending work still writes to the home, so it is awaited first, then both
  // connections are closed, and only then is the folder removed.
  await settleHistory();
  closeDbConnection();
  engine.close();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

/**
 * Marks a session as ended by compression. Its successor names it as parent, and the two count as
 * one conversation.
 */
const compressed = { end_reason: 'compression', ended_at: 2000 };
/**
 * Reads the list afresh from the store, so many tests call it only for that effect and ignore the
 * result.
 */
const titles = async () => (await page['sync-session-cache']()).map((row) => row.title);
/**
 * One line for each item, made of its content, else its text, else its name, so that order and
 * kind can be compared at a glance.
 */
const brief = (items: HistoryItem[]) =>
  items.map((item) => `${item.kind}: ${'content' in item ? item.content : 'text' in item ? item.text : item.name}`);

/** A conversation of three sessions. */
function chain(): void {
  // Only the last session has a title and each has one message, so `rowsOf` gives 2 for each of
  // the three while the chain is whole.
  engine.session('one', compressed);
  engine.session('two', { ...compressed, parent_session_id: 'one' });
  engine.session('three', { parent_session_id: 'two', title: 'Chain' });
  for (const id of ['one', 'two', 'three']) engine.message(id, 'user', `in ${id}`);
}

/**
 * Leaves out the tables that SQLite keeps for itself.
 */
const tablesOf = (store: DatabaseSync): string[] =>
  store
    .prepare("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'")
    .all()
    .map(({ name }) => String(name));

/** One row of a conversation, with these words in every text that isn't a name. */
function fill(store: DatabaseSync, table: string, sessionId: string, words: string): void {
  const columns = store.prepare(`PRAGMA table_info(${table})`).all();
  // A column that isn't TEXT gets 1, a TEXT column ending in `_id` gets the session's id, and any
  // other gets the words. Columns `session_id`, `error` and a REAL one thus become 'talk',
  // 'Zalcoatl' and 1. Reading the columns from the store lets this work for a table of any shape.
  const values = columns.map(({ name, type }) => (type !== 'TEXT' ? 1 : /_id$/.test(`${name}`) ? sessionId : words));
  const names = columns.map(({ name }) => name);
  store.prepare(`INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')})`).run(...values);
}

/**
 * Adds the session's own row to its messages: a session with one message gives 2, a deleted one 0.
 */
const rowsOf = (id: string): number =>
  ['sessions WHERE id', 'messages WHERE session_id'].reduce(
    (sum, place) => sum + Number(engine.db.prepare(`SELECT count(*) AS n FROM ${place} = ?`).get(id)?.n),
    0,
  );

/** The files of the engine's home that hold this text. */
const filesWith = (text: string): string[] =>
  readdirSync(home, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile() && readFileSync(join(file.parentPath, file.name)).includes(text))
    .map((file) => file.name);

/** Overwrites a page in the middle of a table, or its first one. */
function damage(table: string, pagetype: 'leaf' | 'internal'): void {
  // Empties the write-ahead log into the main file first. Otherwise a reader could still take the
  // page from the log and never meet the damage.
  engine.db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  const pages = engine.db.prepare('SELECT pgoffset FROM dbstat WHERE name = ? AND pagetype = ?').all(table, pagetype);
  // The middle one of the pages listed: of nine, the one at index 4. With a single internal page
  // the index is 0, which is the root of the table.
  const offset = Number(pages[Math.floor(pages.length / 2)]?.pgoffset);
  writeFileSync(join(home, 'state.db'), readFileSync(join(home, 'state.db')).fill(0xff, offset, offset + 4096));
}

describe('a damaged page', () => {
  // Three hundred sessions with titles of 100 characters spread the tables over many pages, so
  // that losing one leaf leaves most rows readable. A single transaction spares 300 separate
  // commits.
  beforeEach(() => {
    engine.db.exec('BEGIN');
    for (let n = 0; n < 300; n++) {
      engine.message(engine.session(`s${n}`, { title: 'long '.repeat(20) }), 'user', `word${n}x ${'and '.repeat(30)}`);
    }
    engine.db.exec('COMMIT');
  });

  test('hides no conversations but its own', async () => {
    damage('sessions', 'leaf');
    const ids = (await page['sync-session-cache']()).map((row) => row.id);
    // The first and the last session lie far from the damaged middle, and fewer than 50 may be
    // missing. Reading must therefore go on behind the bad page and not stop at it.
    expect(ids).toEqual(expect.arrayContaining(['s0', 's299']));
    expect(ids.length).toBeGreaterThan(250);
  });

  test('that hides all is told, and not shown as an empty list', async () => {
    // Without its internal page none of the table's rows can be reached. An empty list would look
    // like a store without conversations, so an error is wanted.
    damage('sessions', 'internal');
    await expect(titles()).rejects.toThrow('history-unreadable');
  });

  test('is searched around, and never the silent reason for no hits', async () => {
    damage('messages', 'leaf');
    // 'ord3x' lies inside 'word3x' and in no other word: 'word13x' has a 1 before the 3. A hit is
    // given despite the damage, but no hits at all is an error, because the words might stand on
    // the unreadable page.
    expect(await page['search-sessions']('ord3x')).toMatchObject([{ sessionId: 's3' }]);
    await expect(page['search-sessions']('absent')).rejects.toThrow('history-unreadable');
  });
});

test('a store of garbage is told from one that is whole or missing', () => {
  mkdirSync(join(home, 'profiles/ruined'), { recursive: true });
  writeFileSync(join(home, 'profiles/ruined/state.db'), 'garbage'.repeat(1000));
  // Only the garbage gives a path. The whole store and the profile that doesn't exist both give
  // undefined, so a missing store isn't reported as ruined.
  const found = ['default', 'missing', 'ruined'].map(findRuinedStore);
  expect(found).toEqual([undefined, undefined, join(home, 'profiles/ruined/state.db')]);
});

describe('the list', () => {
  test('a name outlives compressions and the cache file, and old ids lead to the conversation', async () => {
    chain();
    // Moves the title to the oldest session and clears the others, so the name has to be found by
    // going back through the chain.
    engine.db.exec(`UPDATE sessions SET title = iif(id = 'one', 'Garden', NULL)`);
    expect(await titles()).toEqual(['Garden']);
    expect(await page['search-sessions']('garden')).toMatchObject([{ sessionId: 'three' }]);
    // An old id leads to the newest session of its conversation. An unknown id like 'gone' simply
    // has no entry in the answer.
    expect(await page['follow-sessions'](['one', 'gone'])).toMatchObject([
      { askedId: 'one', session: { id: 'three' } },
    ]);
  });

  test('a conversation that the engine has just made by itself is found', async () => {
    // Fills the cache before the session exists, so following it has to look into the store and
    // not only into the list already read.
    await titles();
    engine.message(engine.session('of-a-task'), 'user', 'Tidy up');
    expect(await page['follow-sessions'](['of-a-task'])).toMatchObject([{ session: { title: 'Tidy up' } }]);
  });

  // Attachments are written in three ways: as a reference before the words, as a file with its
  // content after them, and as a note in brackets. None of it may get into the title.
  test.each([
    '@file:"/home/me/tax return.pdf"\n\nIs this right?',
    'Is this right?\n\n<file name="keys.txt" mime="text/plain">\nsecret\n</file>',
    'Is this right?\n\n[Attached folder: /work]',
  ])('a title is made of the words, not of what was attached: %j', async (prompt) => {
    engine.message(engine.session('talk'), 'user', prompt);
    expect(await titles()).toEqual(['Is this right?']);
  });

  test('a rename leaves the cache file alone until the application quits', async () => {
    engine.session('talk', { title: 'Old' });
    await titles();
    // Gets the earlier write of the cache file over with, so that a later change to the file could
    // only come from the rename.
    await settleHistory();
    await page['update-session-title']('talk', 'Renamed');
    expect(await titles()).toEqual(['Renamed']);
    // Leaves time for a write that shouldn't happen. The new title may already be in other files,
    // such as the store, so only `sessions.json` is looked for.
    await wait(50);
    expect(filesWith('Renamed')).not.toContain('sessions.json');
    await settleHistory();
    const file = JSON.parse(readFileSync(join(home, 'desktop/sessions.json'), 'utf8'));
    expect(file.sessions).toMatchObject([{ title: 'Renamed' }]);
  });

  test('names a conversation after its first message until the engine or the user does', async () => {
    engine.session('plain');
    engine.message('plain', 'user', '**Fix** [read_config()](https://a.test/x) (see https://a.test/x_(y)) now\nplease');
    engine.session('silent', { started_at: 900 });
    // Markup and addresses fall away, the text of a link stays, and the line break becomes a
    // blank. The second address has a pair of parentheses of its own, which goes with it, while
    // the outer pair stays as '(see)'.
    expect(await titles()).toEqual(['Fix read_config() (see) now please', 'New conversation']);

    await page['update-session-title']('plain', 'Build');
    expect((await page['list-cached-sessions']()).map((row) => row.title)).toContain('Build');
    engine.db.exec(`UPDATE sessions SET title = NULL WHERE id = 'plain'`);
    engine.message('silent', 'user', 'Hello');
    expect((await titles()).sort()).toEqual(['Build', 'Hello']);
  });

  test('a rename that the engine keeps from the store is refused, and changes nothing', async () => {
    engine.session('busy', { title: 'Old' });
    await titles();
    // Takes SQLite's write lock on the engine's connection, so that other connections can still
    // read but not write. The rename must fail and the cache must keep 'Old', or list and store
    // would disagree.
    engine.db.exec('BEGIN IMMEDIATE');
    await expect(page['update-session-title']('busy', 'New')).rejects.toThrow();
    engine.db.exec('COMMIT');
    expect((await page['list-cached-sessions']())[0]?.title).toBe('Old');
  });

  test('a rename while the list is being read is not undone by it', async () => {
    for (let n = 0; n < 100; n++) engine.session(`s${n}`, { title: 'Old' });
    await titles();
    // A new session gives the next sync something to read, so that it is still under way when the
    // rename arrives.
    engine.session('new');
    const reading = page['sync-session-cache']();
    // Each turn lets pending promises go one step further without a timer. The rename thus falls
    // into the middle of the reading, whose older copy of 's7' must not win.
    for (let turn = 0; turn < 50; turn++) await null;
    await page['update-session-title']('s7', 'New');
    expect((await reading).filter((row) => row.title === 'New')).toMatchObject([{ id: 's7' }]);
  });

  test('an old list isn’t given for the store’s, which can’t be read for the moment', async () => {
    engine.session('old', { title: 'Old' });
    await titles();
    engine.session('new', { title: 'New' });
    // Renaming the table makes the reading fail while the file stays sound. The sync has to
    // reject, yet the cached list still shows what was last known, and a later sync recovers by
    // itself.
    engine.db.exec('ALTER TABLE sessions RENAME TO moving');
    await expect(titles()).rejects.toThrow('history-unreadable');
    expect((await page['list-cached-sessions']()).map((row) => row.title)).toEqual(['Old']);
    engine.db.exec('ALTER TABLE moving RENAME TO sessions');
    expect((await titles()).sort()).toEqual(['New', 'Old']);
  });

  test('a compressed conversation keeps its name and its folder', async () => {
    engine.session('one');
    engine.message('one', 'user', 'Plan the garden');
    await titles();
    await page['set-session-context-folder']('one', '/garden');
    engine.db.exec(`UPDATE sessions SET end_reason = 'compression', ended_at = 2000 WHERE id = 'one'`);
    engine.session('two', { parent_session_id: 'one', started_at: 2000 });
    // The first message of the new session is the engine's own summary note and not the user's
    // words, so the title must still come from session 'one'.
    engine.message('two', 'user', '[CONTEXT COMPACTION — REFERENCE ONLY] Earlier turns were compacted. …');
    expect(await page['sync-session-cache']()).toMatchObject([
      { id: 'two', title: 'Plan the garden', contextFolder: '/garden' },
    ]);
    // The folder was bound to 'one' and is found through 'two', so the lookup follows the chain of
    // compressions too.
    expect(await page['get-session-context-folder']('two')).toBe('/garden');
  });

  test('sorts by the last message, and pages by conversation', async () => {
    for (const [n, id] of ['a', 'b', 'c'].entries()) engine.session(id, { started_at: 100 + n });
    engine.message('a', 'user', 'late');
    engine.session('helper', { source: 'tool' });
    // 'a' started first, at 100, but its message brings it to the top. 'c' at 102 and 'b' at 101
    // have none and go by their start.
    expect((await page['sync-session-cache']()).map((row) => row.id)).toEqual(['a', 'helper', 'c', 'b']);
    // Once 'helper' is known as a background task of 'a', it is no conversation of its own. It has
    // to go before the pages are cut, or an offset would count it.
    await page['record-session-background-task']('a', 'helper', 'question');
    expect((await page['list-cached-sessions'](2, 1)).map((row) => row.id)).toEqual(['c', 'b']);
    // Here the message doesn't lift 'a': of the three, 'c' and 'b' started last and fill the limit
    // of 2. A limit of 0 gives an empty list, not everything.
    expect((await page['list-sessions'](2, 0)).map((row) => row.id)).toEqual(['c', 'b']);
    expect(await page['list-sessions'](0)).toEqual([]);
  });

  test('is after each change what a fresh reading gives', async () => {
    const ids = ['a', 'b', 'c', 'd', 'e'];
    for (const id of ids) engine.session(id, { title: `Title ${id}` });
    for (const id of ids) engine.message(id, 'user', id);
    const order = async () => {
      const rows = await page['sync-session-cache']();
      // A second page with nothing read before has to give the same rows, so any shortcut the
      // first one takes for unchanged sessions is checked against a full reading.
      expect(rows).toEqual(await openHistoryPage()['sync-session-cache']());
      return rows.map((row) => row.id).join('');
    };
    expect(await order()).toBe('edcba');
    engine.message('b', 'user', 'a further word');
    // The sixth message belongs to 'b' and moves it from fourth place to the front: 'edcba'
    // becomes 'bedca'.
    expect(await order()).toBe('bedca');
    // Taken back, and said anew elsewhere.
    engine.db.exec(`DELETE FROM messages WHERE id = 6; UPDATE sessions SET message_count = 1 WHERE id = 'b'`);
    expect(await order()).toBe('edcba');
    engine.message('a', 'user', 'a further word');
    engine.db.exec(`UPDATE sessions SET title = 'Other', model = 'm' WHERE id = 'c'`);
    expect(await order()).toBe('aedcb');
    engine.db.exec(`DELETE FROM messages WHERE session_id = 'd'; DELETE FROM sessions WHERE id = 'd'`);
    engine.session('f', { started_at: 5000 });
    // 'f' starts at 5000 and has no message, yet leads the list. 'd' is gone, and the title of 'c'
    // changed without changing its place.
    expect(await order()).toBe('faecb');
    expect(await titles()).toEqual(['New conversation', 'Title a', 'Title e', 'Other', 'Title b']);
  });

  test('one damaged session hides nothing but itself', async () => {
    engine.session('sound', { title: 'Sound' });
    // Three faults in one row: a title stored as bytes, a count of 2 ** 62 that is beyond the safe
    // integers of JavaScript, and JSON that breaks off. The row is still listed, with the byte 65
    // read as 'A'.
    engine.session('damaged', { title: Buffer.from([65]), message_count: 2n ** 62n, model_config: '{"route":' });
    const rows = [{ title: 'A' }, { title: 'Sound' }];
    const byTitle = (a: { title: string | null }, b: { title: string | null }) =>
      (a.title ?? '').localeCompare(b.title ?? '');
    expect((await page['sync-session-cache']()).sort(byTitle)).toMatchObject(rows);
    expect((await page['list-sessions']()).sort(byTitle)).toMatchObject(rows);
    // 'd' fits both: 'Sound' contains it, and the other's id begins with it. Sorting by title
    // takes the order out of the comparison.
    expect((await page['search-sessions']('d')).sort(byTitle)).toMatchObject(rows);
  });

  test('is there again after a process was killed while it recorded a background task', async () => {
    engine.session('talk', { title: 'Talk' });
    await page['record-session-background-task']('talk', 'task', 'question');
    const sidecar = join(home, 'desktop-session-overlays.db');
    const killed = new DatabaseSync(sidecar);
    // What doesn't fit into a tiny cache is written before the end of the transaction.
    killed.exec('PRAGMA cache_size = 1; BEGIN; CREATE TABLE half (x)');
    for (let n = 0; n < 50; n++) killed.exec('INSERT INTO half VALUES (randomblob(4000))');
    // Copies the file and its journal while the transaction is open, as a killed process would
    // leave them. Closing rolls the transaction back and removes the journal, so the bytes are
    // written back only afterwards.
    const left = [sidecar, `${sidecar}-journal`].map((file) => [file, readFileSync(file)] as const);
    killed.close();
    for (const [file, bytes] of left) writeFileSync(file, bytes);
    // Nothing was synced before, so the cache is empty, but the call must not fail over the
    // journal left behind. SQLite has to roll such a journal back before the file can be read.
    expect(await page['list-cached-sessions']()).toEqual([]);
    expect(await titles()).toEqual(['Talk']);
  });

  test('an engine on another machine is not mistaken for this one', async () => {
    const remote = openHistoryPage({ connection: { mode: 'remote' } });
    // With a remote engine the channels of the `local` group don't exist at all, and the finished
    // test comes from the other group, which says false without looking at this computer's store.
    expect(remote).not.toHaveProperty('list-sessions');
    expect(await remote['is-finished-history']('one', 'default')).toBe(false);
  });
});

describe('search', () => {
  const find = async (query: string) => (await page['search-sessions'](query)).map((hit) => hit.sessionId);

  test('finds titles, ids, words and parts of words, each conversation once', async () => {
    engine.session('named', { title: '100% done_now', started_at: 3 });
    engine.session('École', { started_at: 2 });
    engine.session('words', { started_at: 1 });
    engine.message('words', 'user', 'The quick brown fox');
    engine.message('words', 'assistant', 'A fox? Which fox?');
    // The percent sign and the underscore stand for themselves and not for any text, as they would
    // in a LIKE pattern. Otherwise '%_' would find every conversation.
    expect(await find('0% done_')).toEqual(['named']);
    expect(await find('%_')).toEqual([]);
    expect(await find('École')).toEqual(['École']);
    expect(await find('fox quick')).toEqual(['words']);
    expect(await find('& fo quick')).toEqual(['words']);
    // Several words may each be the beginning of a word, in any order, as 'br qu' shows. 'ox'
    // begins none, and 'ox quick' isn't in the text as written, so nothing is found. 'ick bro'
    // does stand there word for word, across the blank.
    expect(await find('ox quick')).toEqual([]);
    expect(await find('br qu')).toEqual(['words']);
    expect(await find('b')).toEqual(['words']);
    expect(await find('ick bro')).toEqual(['words']);
    // Quotation marks and OR belong to the query language of the full-text index. Typed by the
    // user they are plain text, and must neither match everything nor cause a syntax error.
    expect(await find('" OR "')).toEqual([]);
    // A beginning is enough to match, but the snippet marks the whole word: 'qui' gives <<quick>>.
    expect(await page['search-sessions']('qui fox')).toMatchObject([{ snippet: 'The <<quick>> brown <<fox>>' }]);
  });

  test('signs count where a word is hardly more than them', async () => {
    for (const [id, text] of Object.entries({
      car: 'The car has a new coat (red).',
      cpp: 'A new compiler for C++17.',
      sharp: 'Is it new in C#?',
    }))
      engine.message(engine.session(id), 'user', text);
    // After a single letter like C the signs decide, or 'C++' would also find 'car' and 'coat'.
    // After a longer word they are dropped, so 'it, new' and 'new? red' match texts without that
    // comma or question mark. 'C# C++' finds nothing, since no text has both.
    for (const [query, ...found] of [
      ['C++', 'cpp'],
      ['c++ new', 'cpp'],
      ['new C#', 'sharp'],
      ['C# C++'],
      ['has it? A'],
      ['it, new', 'sharp'],
      ['new? red', 'car'],
    ])
      expect([query, await find(query ?? '')]).toEqual([query, found]);
    expect(await page['search-sessions']('new c++')).toMatchObject([{ snippet: 'A <<new>> compiler for <<C++17>>.' }]);
  });

  test('finds a message by all of its text, however long', async () => {
    // Each of the 20,000 pieces has two words, so the query has 40,000, with 'word0' to 'word2999'
    // coming round again and again. A search built from one condition for each word could run into
    // limits of the database.
    const text = Array.from({ length: 20_000 }, (_, n) => `a word${n % 3000}`).join(' ');
    engine.message(engine.session('long'), 'user', text);
    expect(await find(text)).toEqual(['long']);
  });

  test('finds words where no blanks are written between them', async () => {
    engine.session('garden');
    engine.message('garden', 'user', '请看我的花园计划。');
    // Neither word is set off by blanks, and they are asked for in the other order. Both have to
    // be found inside the running text and marked separately; a word that is absent rules the
    // message out.
    expect(await page['search-sessions']('计划 花园')).toMatchObject([{ snippet: '请看我的<<花园>><<计划>>。' }]);
    expect(await find('花园 预算')).toEqual([]);
  });

  test('finds what a message with images says, and not how it is stored', async () => {
    engine.session('pictures');
    const image = { type: 'image_url', image_url: { url: 'data:image/png;base64,QUFB' } };
    engine.message('pictures', 'user', structured([{ type: 'text', text: 'Where is this café?' }, image]));
    // 'cafe' finds 'café', and the snippet keeps the accent. The key `image_url` is only part of
    // how the message is stored, so it gives no hit.
    expect(await page['search-sessions']('cafe')).toMatchObject([{ snippet: 'Where is this <<café>>?' }]);
    expect(await page['search-sessions']('is this')).toMatchObject([{ sessionId: 'pictures' }]);
    expect(await find('image_url')).toEqual([]);
  });

  test('finds what the chat shows of pictures, files and answers, and not how they are stored', async () => {
    const picture = '@image:/home/anna/.ostrel/images/upload_20260102_030405_1.png';
    const file = '@file:"/home/anna/.ostrel/files/1767323045123456-May report.pdf"';
    engine.message(engine.session('asked'), 'user', `Whose cat is that?\n${picture}\n[screenshot]`);
    engine.message(
      engine.session('filed'),
      'user',
      `${file}\nSum up\n<file name="a.csv" mime="text/csv">\n1;2\n</file>`,
    );
    engine.message(engine.session('told'), 'tool', '{"question": "Which?", "reply": "Green tea", "error": ""}', {
      tool_name: 'clarify',
    });
    // Parts of paths, keys and notes for attachments, whole and as fragments. All of them come
    // from how messages are stored and not from what the chat shows, so neither way of searching
    // may find them.
    for (const stored of ['anna', 'nna', 'upload', 'uploa d', 'answer', 'nswer', 'mime', 'scr sh'])
      expect([stored, await find(stored)]).toEqual([stored, []]);
    // The shown text is searched, so a file goes by 'May report.pdf' without the folder and the
    // number before its name, and the tool's answer by its reply alone. Comparing the snippets of
    // all hits also proves that there is just one.
    for (const [query, ...snippet] of [
      ['cat that', 'Whose <<cat>> is <<that>>?'],
      ['hat', 'Whose cat is t<<hat>>?'],
      ['tea green', '<<Green>> <<tea>>'],
      ['een t', 'Gr<<een t>>ea'],
      ['report', 'May <<report>>.pdf\nSum up\na.csv\n1;2\n'],
    ])
      expect((await page['search-sessions'](String(query))).map((hit) => hit.snippet)).toEqual(snippet);
  });

  test('finds what was said before a compression, and leads to the conversation', async () => {
    // Hides the constant of the same name above, because the times in this test are far smaller
    // than its 2000.
    const compressed = { end_reason: 'compression', ended_at: 50 };
    engine.session('first', { started_at: 1, ...compressed });
    engine.session('second', { started_at: 50, parent_session_id: 'first', ...compressed });
    engine.session('last', { started_at: 90, parent_session_id: 'second' });
    engine.session('other', { started_at: 60 });
    engine.message('first', 'user', 'An old needle', { timestamp: 2 });
    for (const id of ['other', 'last']) engine.message(id, 'user', 'Another needle', { timestamp: 95 });
    const last = { sessionId: 'last', snippet: 'An old <<needle>>' };
    // The words were said two compressions ago in 'first', but the hit bears the id of 'last',
    // which can be opened. The later needle in 'last' makes no second entry, so with a limit of 1
    // the conversation still counts once.
    expect(await page['search-sessions']('needle', 1)).toMatchObject([last]);
    expect(await page['search-sessions']('needle')).toMatchObject([last, { sessionId: 'other' }]);
    expect(await page['search-sessions']('ld need')).toMatchObject([{ ...last, snippet: 'An o<<ld need>>le' }]);
  });

  test('an older store without a full-text index is searched as well', async () => {
    const old = createEngineStore(join(home, 'profiles', 'old'), { old: true });
    old.session('s', { title: null });
    old.message('s', 'user', 'needle here');
    old.close();
    // The store has its own profile, so the name of that profile is passed along with the limit
    // that precedes it.
    expect(await page['search-sessions']('needle', 20, 'old')).toMatchObject([{ snippet: '<<needle>> here' }]);
  });
});

test('search finds the newest conversations, though older ones were imported after them', async () => {
  // The four sessions from the year-old range 103 to 100 are inserted last and so have the highest
  // row ids. Going by insertion would give 103 and 102 for a limit of 2; going by time gives 5002
  // and 5001.
  for (const start of [5000, 5001, 5002, 103, 102, 101, 100]) {
    engine.message(engine.session(`s${start}`, { started_at: start }), 'user', 'needle', { timestamp: start });
  }
  expect(await page['search-sessions']('needle', 2)).toMatchObject([{ sessionId: 's5002' }, { sessionId: 's5001' }]);
});

describe('a conversation', () => {
  test('tells which answer was stopped', async () => {
    engine.session('talk');
    for (const [at, role, content] of [
      [1001, 'user', 'Go on'],
      [1002, 'assistant', 'One'],
      [1011, 'user', 'Go on'],
      [1012, 'assistant', 'Tw'],
    ] as const)
      engine.message('talk', role, content, { timestamp: at });
    // Both prompts read 'Go on', so only the time tells them apart. Sent at 1010.9, the stopped
    // one is the prompt stored at 1011 and not that of 1001, and the mark falls on the answer
    // after it.
    const stop = { userContent: 'Go on', error: '', sentAt: 1010.9, stoppedAt: 1012 };
    await page['record-session-local-error']('talk', stop, 'default');
    const answers = (await page['get-session-messages']('talk')).filter((item) => item.kind === 'assistant');
    expect(answers.map(({ content, stopped }) => [content, stopped])).toEqual([
      ['One', undefined],
      ['Tw', true],
    ]);
  });

  test('keeps its failed turns in order, however long the engine holds the store', async () => {
    engine.session('talk');
    engine.db.exec('BEGIN IMMEDIATE');
    // Both are begun without waiting, while the engine holds the write lock. They must neither
    // fail during the 700 milliseconds nor overtake each other once the lock is released.
    const records = ['one', 'two'].map((error) =>
      page['record-session-local-error']('talk', { userContent: error, error }),
    );
    await wait(700);
    engine.db.exec('COMMIT');
    await Promise.all(records);
    // Each failed turn gives two items, the prompt and the answer with its error, so the errors
    // stand second and fourth.
    expect(await page['get-session-messages']('talk')).toMatchObject([{}, { error: 'one' }, {}, { error: 'two' }]);
  });

  test('forgets the failure of a prompt that the user got back, and no other', async () => {
    engine.session('talk');
    const fail = (userContent: string) => page['record-session-local-error']('talk', { userContent, error: 'x' });
    const before = Date.now() / 1000;
    await fail('Again');
    // Times are in seconds here. The moment lies just after the first failure, and the 5
    // milliseconds of waiting put the second 'Again' behind it, so only that one is withdrawn
    // although the words are the same.
    const since = Date.now() / 1000 + 0.001;
    await wait(5);
    await fail('Again');
    await fail('Other');
    await page['withdraw-session-local-errors']('talk', ['Again'], since, 'default');
    const left = async () =>
      (await page['get-session-messages']('talk')).flatMap((it) => (it.kind === 'user' ? it.content : []));
    expect(await left()).toEqual(['Again', 'Other']);
    // From the earlier moment on, both remaining prompts are covered, so nothing is left.
    await page['withdraw-session-local-errors']('talk', ['Again', 'Other'], before, 'default');
    expect(await left()).toEqual([]);
  });

  test('keeps its folder and its pictures, however long the engine holds the store', async () => {
    engine.session('talk');
    // Two prompts with the same words, at 1000 and 5000. The picture sent at 5000.4 belongs to the
    // second, so the time has to be compared as well as the text.
    for (const timestamp of [1000, 5000]) engine.message('talk', 'user', 'Look', { timestamp });
    engine.db.exec('BEGIN IMMEDIATE');
    const image = { id: 'i', kind: 'image', name: 'a.png', mime: 'image/png', size: 1, dataUrl: 'data:,' } as const;
    const kept = [
      page['set-session-context-folder']('talk', '/project', 'default'),
      persistPromptImageAttachments('talk', { text: 'Look', attachments: [image], sentAt: 5000.4 }, 'default'),
      persistPromptImageAttachments('talk', { text: 'Look', attachments: [image], sentAt: 6000 }, 'default'),
    ];
    await wait(700);
    engine.db.exec('COMMIT');
    await Promise.all(kept);
    expect(await page['get-session-context-folder']('talk')).toBe('/project');
    const [earlier, sent] = await page['get-session-messages']('talk');
    // The first prompt stays without a picture, and the second has exactly one: the record of 6000
    // adds no further copy to it.
    expect(earlier).not.toHaveProperty('attachments');
    expect(sent).toMatchObject({ attachments: [image] });
  });

  test('is read in order, with what the application adds in its place', async () => {
    engine.session('talk');
    const question = engine.message('talk', 'user', 'First');
    engine.message('talk', 'assistant', 'Answer', { reasoning: 'Hm.' });
    engine.message('talk', 'user', 'Second');
    // Recorded after the messages, yet shown before them, since a continuation holds what came
    // before the session. The order of the calls doesn't decide the place.
    await page['record-session-continuation']('talk', [{ kind: 'user', content: 'Before' }]);
    await page['record-session-background-exchange']('talk', {
      taskId: 'task',
      question: 'Aside',
      answer: 'Done',
      afterMessageId: question,
    });
    // The words equal the last stored prompt, so the error joins it as an empty answer and
    // 'Second' isn't shown twice.
    await page['record-session-local-error']('talk', { userContent: 'Second', error: 'No network' });
    const items = await page['get-session-messages']('talk');
    expect(brief(items)).toEqual([
      'user: Before',
      'user: First',
      'user: 💭 Aside',
      'assistant: [bg task] Done',
      'reasoning: Hm.',
      'assistant: Answer',
      'user: Second',
      'assistant: ',
    ]);
    expect(items.at(-1)).toMatchObject({ error: 'No network' });
  });

  test.each(['before', 'after'])(
    'shows and is called what was typed, where a prompt was made of it, told %s the list was read',
    async (when) => {
      const prompt = 'Follow these instructions …\n\nthe mail';
      const words = { prompt, typed: '/short-mail the mail' };
      engine.session('talk');
      // The stored message goes on with an attachment after the prompt and is still recognised as
      // the one the typed words stand for.
      engine.message('talk', 'user', `${prompt}\n\n@file:"/a b.txt"`);
      // In this case the list already bears a name made from the long prompt, which the typed
      // words then have to replace.
      if (when === 'after') expect(await titles()).toEqual(['Follow these instructions … the mail']);
      await page['record-typed-words']('talk', words);
      expect(await titles()).toEqual([words.typed]);
      // The list of an engine elsewhere knows but the beginning of a prompt.
      const nameElsewhere = namesAfterTypedWords('default');
      // The lookup takes an id and the start of a prompt with its line breaks turned to blanks.
      // Another id with the same start keeps the name it came with.
      expect(nameElsewhere('talk', 'Follow these instructions … the mail')).toBe(words.typed);
      expect(nameElsewhere('other', 'Follow these instructions … the mail')).toMatch(/^Follow/);

      engine.db.exec(`UPDATE sessions SET end_reason = 'compression', ended_at = 2000 WHERE id = 'talk'`);
      engine.session('later', { parent_session_id: 'talk', started_at: 2000 });
      engine.message('later', 'user', 'Go on');
      engine.message('later', 'user', prompt);
      engine.session('other', { title: 'Other' });
      // The same prompt in an unrelated conversation has to stay as it is. The typed words hold
      // for their session and its successors by compression, not for equal text anywhere.
      engine.message('other', 'user', prompt);
      const typedIn = async (id: string) =>
        (await page['get-session-messages'](id)).map((item) => item.kind === 'user' && (item.typed ?? item.content));
      expect(await typedIn('talk')).toEqual([words.typed]);
      expect(await typedIn('later')).toEqual(['Go on', words.typed]);
      expect(await typedIn('other')).toEqual([prompt]);
      expect((await titles()).sort()).toEqual([words.typed, 'Other']);
    },
  );

  test('one damaged row hides nothing but itself', async () => {
    engine.session('talk');
    engine.message('talk', 'user', 'before');
    engine.message('talk', 'assistant', 'broken', { reasoning: Buffer.from([1, 2]) as unknown as string });
    engine.message('talk', 'tool', '\0json:[{"type":"text"', { tool_name: 'terminal' });
    engine.message('talk', 'assistant', 'after', { tool_calls: '[{"function":' });
    const items = await page['get-session-messages']('talk');
    // Bytes in place of the reasoning cost the whole answer 'broken'. The tool result with
    // incomplete JSON is shown as it stands, and the last answer loses only its calls, not its
    // text.
    expect(brief(items)).toEqual(['user: before', 'tool_result: \0json:[{"type":"text"', 'assistant: after']);
  });

  test('a long result comes page by page and unbroken', async () => {
    engine.session('talk');
    // One group of emoji takes 7 UTF-16 units, so 90,001 units are 12,857 groups and the 2 units
    // of the woman. The first part therefore ends inside a joined emoji, which has to come back
    // unchanged.
    const emoji = '👩‍🚀🎈'.repeat(50_000);
    // Text may be an object, a bare string or an object whose type is in capitals; the three are
    // joined by blank lines.
    const parts = [{ type: 'text', text: emoji.slice(0, 90_001) }, 'middle', { type: 'TEXT', text: emoji }];
    for (const content of [emoji, structured(parts)])
      engine.message('talk', 'tool', content, { tool_name: 'terminal' });
    const texts = [emoji, [emoji.slice(0, 90_001), 'middle', emoji].join('\n\n')];
    for (const [n, item] of (await page['get-session-messages']('talk')).entries()) {
      if (item.kind !== 'tool_result' || !item.contentRef) throw new Error('the first page and a reference');
      let text = item.content;
      // The first 65,536 come with the message itself, so the paging starts there and goes on
      // until `hasMore` is false.
      for (let offset = 65_536, more = true; more; offset += 65_536) {
        const next = await page['get-session-message-content-page'](item.contentRef, offset);
        text += next.text;
        more = next.hasMore;
      }
      // Compared to a boolean, since a mismatch of the texts themselves would print hundreds of
      // thousands of characters.
      expect(text === texts[n]).toBe(true);
    }
  });

  test('a reference to a long result serves its own engine only', async () => {
    engine.session('talk');
    const id = engine.message('talk', 'tool', 'x'.repeat(70_000), { tool_name: 'terminal' });
    const source = { transport: 'local', profile: 'default', locator: 'local' } as const;
    const ref = { sessionId: 'talk', messageId: id, source };
    const read = page['get-session-message-content-page'];
    // An offset before the beginning gives an empty page at 0. The last of 70,000 characters is at
    // 69,999, and nothing follows it.
    expect(await read(ref, -5)).toEqual({ text: '', offset: 0, hasMore: false });
    expect(await read(ref, 69_999)).toEqual({ text: 'x', offset: 69_999, hasMore: false });
    // The reference carries the engine it came from. The same ids could mean another message
    // elsewhere, so a different transport is refused, as is an id that isn't a whole number.
    await expect(read({ ...ref, source: { ...source, transport: 'remote' } }, 0)).rejects.toThrow('source changed');
    await expect(read({ ...ref, messageId: 1.5 }, 0)).rejects.toThrow('Invalid');
  });

  // Only the first can't go on. A compressed session continues in its successor, and one from a
  // messenger doesn't count as finished although it has an end.
  test.each([
    ['closed', { end_reason: 'tui_close', ended_at: 5 }, true],
    ['still open', {}, false],
    ['compressed', { end_reason: 'compression', ended_at: 5 }, false],
    ['of a messenger', { source: 'slack', end_reason: 'idle_timeout', ended_at: 5 }, false],
  ])('is finished when it was %s: %o', async (_, row, finished) => {
    engine.session('talk', row);
    expect(await page['is-finished-history']('talk', 'default')).toBe(finished);
    // A session with a successor isn't finished either, so even the closed one now gives false.
    engine.session('next', { parent_session_id: 'talk' });
    expect(await page['is-finished-history']('talk', 'default')).toBe(false);
  });
});

describe('deletion', () => {
  test('leaves no word on the disk: not of helpers, background tasks or the text index', async () => {
    engine.session('talk');
    // Three kinds of belonging: 'helper' is marked as delegated, 'tool' is a child of that helper,
    // and 'task' is linked only through the exchange recorded below.
    engine.session('helper', { parent_session_id: 'talk', model_config: '{"_delegate_from":"talk"}' });
    engine.session('tool', { parent_session_id: 'helper', source: 'tool' });
    engine.session('task');
    engine.session('other');
    for (const id of ['talk', 'helper', 'tool', 'task']) engine.message(id, 'user', `about quetzalcoatl in ${id}`);
    engine.message('other', 'user', 'about the weather');
    const exchange = { taskId: 'task', question: 'quetzalcoatl?', answer: 'quetzalcoatl!', afterMessageId: 0 };
    await page['record-session-background-exchange']('talk', exchange);
    await page['record-typed-words']('talk', { prompt: 'about quetzalcoatl in talk', typed: '/tell quetzalcoatl' });
    await titles();
    // Writes the cache file now, so that the words are on the disk in as many places as possible
    // before the deletion.
    await settleHistory();
    await page['delete-session']('talk');
    await settleHistory();
    // Looks for the end of the word, because SQLite's full-text index stores a term without the
    // beginning it shares with the term before it. The whole word could be missing while its
    // traces remain.
    expect(filesWith('zalcoatl')).toEqual([]);
    expect(await page['search-sessions']('about')).toMatchObject([{ sessionId: 'other' }]);
  });

  test.each(['at once', 'after a quit'])('reaches the store’s copies, past one that is damaged, %s', async (when) => {
    const [damaged, whole] = ['1', '2'].map((name) => join(home, 'state-emergency', name, 'state.db')) as [
      string,
      string,
    ];
    engine.message(engine.session('talk'), 'user', 'about quetzalcoatl');
    engine.message(engine.session('other'), 'user', 'about the weather');
    for (const copy of [damaged, whole]) mkdirSync(dirname(copy), { recursive: true });
    // The damaged copy stands first by name. Failing to open it must not keep the whole one behind
    // it from being cleaned.
    writeFileSync(damaged, 'no store');
    await backup(engine.db, whole);
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    if (when === 'after a quit')
      vi.mocked(eraseFromCopies).mockRejectedValueOnce(new Error('session-store-unavailable'));
    await page['delete-session']('talk');
    await settleHistory();
    // Reading the list takes up the unfinished deletion, this time with the real function.
    if (when === 'after a quit') await titles().then(settleHistory);
    expect(filesWith('zalcoatl')).toEqual([]);
    // `using` closes the connection at the end of the test, before the folder is removed. The
    // other conversation has to be still in the copy.
    using copy = new DatabaseSync(whole);
    expect(copy.prepare('SELECT content FROM messages').all()).toEqual([{ content: 'about the weather' }]);
  });

  test('reaches what an import has replaced, with its pictures and side answers', async () => {
    const replaced = join(home, 'backups/before-import-1');
    const picture = (name: string) => join(home, 'images', `upload_20260101_120000_${name}.png`);
    mkdirSync(join(home, 'images'));
    for (const name of ['1', '2']) writeFileSync(picture(name), 'the quetzalcoatl');
    engine.message(engine.session('talk'), 'user', `about quetzalcoatl\n@image:${picture('1')}`);
    engine.message(engine.session('other'), 'user', `about the weather\n@image:${picture('2')}`);
    const exchange = { taskId: 'task', question: 'quetzalcoatl?', answer: 'quetzalcoatl!', afterMessageId: 0 };
    await page['record-session-background-exchange']('talk', exchange);
    await titles();
    await settleHistory();
    mkdirSync(replaced, { recursive: true });
    await backup(engine.db, join(replaced, 'state.db'));
    cpSync(join(home, 'desktop-session-overlays.db'), join(replaced, 'desktop-session-overlays.db'));
    // The messages still name the pictures by their former place, while the files now lie in the
    // backup. They have to be found there too.
    for (const folder of ['images', 'desktop']) renameSync(join(home, folder), join(replaced, folder));
    await page['delete-session']('talk');
    await settleHistory();
    // Both pictures hold the word, so the answer tells which is left: the second, which the other
    // conversation names.
    expect(filesWith('zalcoatl')).toEqual(['upload_20260101_120000_2.png']);
  });

  test('takes the pictures that nobody else names', async () => {
    const [own, shared] = [1, 2].map((n) => join(home, 'images', `upload_20260101_120000_${n}.png`)) as [
      string,
      string,
    ];
    mkdirSync(join(home, 'images'));
    for (const path of [own, shared]) writeFileSync(path, '');
    // Both pictures are named here, but the branch names the shared one as well, inside structured
    // content. Only the picture without another mention may go.
    engine.message(engine.session('talk'), 'user', `Look\n@image:${own}\n@image:${shared}`);
    engine.message(engine.session('branch'), 'user', structured([{ type: 'text', text: `@image:${shared}` }]), {
      id: 1000, // the last of the first thousand, which are read at once
    });
    await page['delete-session']('talk');
    expect([own, shared].map(existsSync)).toEqual([false, true]);
  });

  test('takes the copies of its files, also of those pasted before it began, and none of the user’s own', async () => {
    const paste = (name: string) => attachmentHandlers['stage-attachment']('', name, 'QUFB');
    // The third is pasted but named in no message, so deleting this conversation gives no reason
    // to remove it.
    const [pasted, shared, unsent] = [await paste('a "b".pdf'), await paste('c.pdf'), await paste('d.pdf')];
    // Of these two in the same folder, the first has a long number before its name as a copy does.
    // The second is a plain file of the user's and stays, although the conversation names it.
    const [written, own] = [join(home, 'attachments', '1767268800000000000-e.txt'), join(home, 'attachments', 'f.txt')];
    mkdirSync(join(home, 'attachments'));
    for (const path of [written, own]) writeFileSync(path, '');
    const references = [pasted, shared, written, own].map((path) => `@file:"${path}"`);
    engine.message(engine.session('talk'), 'user', references.join('\n'));
    engine.message(
      engine.session('branch'),
      'user',
      structured([{ type: 'text', text: `[Attached file: ${shared}]` }]),
    );
    await page['delete-session']('talk');
    expect([pasted, written, shared, unsent, own].filter(existsSync)).toEqual([shared, unsent, own]);
  });

  test('a locked store is told as "not written"', async () => {
    engine.session('talk');
    engine.db.exec('BEGIN IMMEDIATE');
    // The engine holds the write lock, so nothing was deleted and the error says so. The session's
    // row, the only one it has, must still be there.
    await expect(page['delete-session']('talk')).rejects.toThrow('session-deletion-not-written');
    engine.db.exec('COMMIT');
    expect(rowsOf('talk')).toBe(1);
  });

  test('takes the whole chain and all that belongs to it, and leaves branches', async () => {
    chain();
    engine.session('branch', { parent_session_id: 'three', model_config: '{"_branched_from":"three"}' });
    engine.session('other');
    await page['record-session-local-error']('two', { userContent: 'x', error: 'y' });
    await page['record-session-background-exchange']('two', {
      taskId: 'task',
      question: 'q',
      answer: 'a',
      afterMessageId: 0,
    });
    expect(await titles()).toContain('Chain');
    // Blanks around an id and repetitions are removed, so two selected ids remain. They belong to
    // one conversation of three segments, which goes by its newest id.
    const { conversations, token } = await page['preview-session-deletion'](['three', ' two ', 'three']);
    expect(conversations).toEqual([
      { id: 'three', selectedIds: ['three', 'two'], segmentCount: 3, projectFolders: [] },
    ]);
    // Two ids were asked for, but they make up one conversation. Session 'one' goes with it,
    // though it was never selected.
    expect(await page['delete-sessions'](['three', 'two'], undefined, token)).toEqual({ requested: 2, deleted: 1 });
    for (const id of ['one', 'two', 'three']) expect(rowsOf(id)).toBe(0);
    expect(await page['get-session-messages']('two')).toEqual([]);
    expect((await page['list-cached-sessions']()).map((row) => row.id).sort()).toEqual(['branch', 'other']);
    // The branch survives its origin, so its link to the parent is cleared and points to nothing
    // that is gone.
    expect(engine.db.prepare(`SELECT parent_session_id AS it FROM sessions WHERE id = 'branch'`).get()?.it).toBeNull();
    expect(await page['get-session-background-task-state']('task')).toMatchObject({ parentDeleted: true });
    // The token was made for sessions that no longer exist, so using it a second time is refused.
    await expect(page['delete-sessions'](['three', 'two'], undefined, token)).rejects.toThrow('scope-changed');
  });

  // Each change alters what the preview has shown: its folders, its newest segment or its number
  // of segments. The user agreed to something else, so nothing may be deleted.
  test.each<[string, () => unknown]>([
    ['a folder was bound', () => page['set-session-context-folder']('one', '/work')],
    [
      'the conversation was compressed again',
      () => {
        engine.db.exec(`UPDATE sessions SET end_reason = 'compression', ended_at = 3000 WHERE id = 'three'`);
        engine.session('four', { parent_session_id: 'three' });
      },
    ],
    ['a segment is gone', () => engine.db.exec(`DELETE FROM sessions WHERE id = 'three'`)],
  ])('is refused when %s since the preview', async (_, change) => {
    chain();
    const { token } = await page['preview-session-deletion'](['one']);
    await change();
    await expect(page['delete-session']('one', undefined, token)).rejects.toThrow('session-deletion-scope-changed');
    // Two sessions with one message each: a sum of 4 means that neither was touched.
    expect(rowsOf('one') + rowsOf('two')).toBe(4);
  });

  test('leaves a branch the words that were typed before it, and no others', async () => {
    engine.session('talk');
    engine.session('branch', { parent_session_id: 'talk', model_config: '{"_branched_from":"talk"}' });
    // The branch has a copy of the first prompt only. The words typed for it are still needed
    // there, while those for the later prompt have no reader left and must vanish from the disk.
    for (const [id, prompt] of [
      ['talk', 'Long prompt'],
      ['branch', 'Long prompt'],
      ['talk', 'Later prompt'],
    ] as const)
      engine.message(id, 'user', prompt);
    await page['record-typed-words']('talk', { prompt: 'Long prompt', typed: '/short' });
    await page['record-typed-words']('talk', { prompt: 'Later prompt', typed: '/quetzalcoatl' });
    await page['delete-session']('talk');
    expect(await page['get-session-messages']('branch')).toMatchObject([{ content: 'Long prompt', typed: '/short' }]);
    await settleHistory();
    expect(filesWith('zalcoatl')).toEqual([]);
  });

  test('leaves the user’s words in none of our own tables, in either store', async () => {
    engine.session('talk');
    // Noted before our own tables are added, so that what comes on top can be told apart. A table
    // added later is checked without being listed here.
    const engineTables = tablesOf(engine.db);
    createOwnTables(engine.db);
    using sidecar = new DatabaseSync(join(home, 'desktop-session-overlays.db'));
    ensureBackgroundSidecarSchema(sidecar);
    const besides = tablesOf(sidecar);
    const own = tablesOf(engine.db).filter((table) => ![...engineTables, ...besides].includes(table));
    const places = [...own.map((table) => [engine.db, table] as const), ...besides.map((it) => [sidecar, it] as const)];
    // Each table gets a row of this conversation with the telltale word, whatever its columns are.
    // A table the deletion forgets then shows up by name.
    for (const [store, table] of places) fill(store, table, 'talk', 'Zalcoatl');
    const { token } = await page['preview-session-deletion'](['talk']);
    await page['delete-session']('talk', 'default', token);
    await settleHistory();
    const isLeft = ([store, table]: (typeof places)[number]) =>
      JSON.stringify(store.prepare(`SELECT * FROM ${table}`).all()).includes('Zalcoatl');
    expect(places.filter(isLeft).map(([, table]) => table)).toEqual([]);
  });

  test('without a preview spares what belongs to a project', async () => {
    chain();
    // The folder is bound to the middle segment, but the deletion is asked for by the last one. A
    // folder anywhere in the chain calls for a preview first.
    await page['set-session-context-folder']('two', '/work');
    await expect(page['delete-session']('three')).rejects.toThrow('session-deletion-project-confirmation-required');
    const { conversations, token } = await page['preview-session-deletion'](['three']);
    expect(conversations[0]?.projectFolders).toEqual(['/work']);
    await page['delete-session']('three', 'default', token);
    expect(rowsOf('one')).toBe(0);
  });

  test('a preview holds for one engine, one order and one time', async () => {
    for (const id of ['a', 'b']) engine.session(id);
    let current = true;
    // The object is altered further down while the page keeps it, as when the user changes the
    // engine between the preview and the deletion.
    const connection = { remoteUrl: '' };
    page = openHistoryPage({ connection, isCurrent: () => current });
    const preview = async () => (await page['preview-session-deletion'](['a', 'b'])).token;
    // The same two ids in another order, and then the same ids for another profile, are each
    // refused. Each attempt gets a fresh token, so a used one can't be the cause.
    await expect(page['delete-sessions'](['b', 'a'], undefined, await preview())).rejects.toThrow('scope-changed');
    await expect(page['delete-sessions'](['a', 'b'], 'old', await preview())).rejects.toThrow('scope-changed');
    const before = await preview();
    connection.remoteUrl = 'https://lab.test';
    await expect(page['delete-sessions'](['a', 'b'], undefined, before)).rejects.toThrow('scope-changed');
    // Made after the change of address, so only the data root, which changes next, can be what
    // spoils it.
    const token = await preview();
    current = false;
    await expect(page['delete-sessions'](['a', 'b'], undefined, token)).rejects.toThrow('scope-changed');
    expect(rowsOf('a')).toBe(1);
  });

  test('is refused when the data root changes while it waits for the engine', async () => {
    engine.session('a');
    let current = true;
    page = openHistoryPage({ isCurrent: () => current });
    const { token } = await page['preview-session-deletion'](['a']);
    engine.db.exec('BEGIN IMMEDIATE');
    // The expectation is attached before the lock is released, so the rejection has a handler when
    // it comes.
    const refused = expect(page['delete-session']('a', undefined, token)).rejects.toThrow('scope-changed');
    await wait(50);
    // Changed while the deletion waits for the write lock. A check made only before the waiting
    // would miss it, so it has to be made again once the store can be written.
    current = false;
    engine.db.exec('COMMIT');
    await refused;
    expect(rowsOf('a')).toBe(1);
  });

  test('is no failure once the conversation is gone, though the engine keeps the store from further writes', async () => {
    for (const id of ['a', 'b']) engine.session(id);
    // A first deletion goes through undisturbed, before the trigger is put on the table of
    // unfinished ones.
    await page['delete-session']('a');
    // Lets the conversation be deleted but refuses the removal of the note about it, with the
    // message SQLite gives for a lock. The user's wish is fulfilled by then, so it counts as
    // deleted.
    engine.db.exec(`CREATE TRIGGER busy BEFORE DELETE ON desktop_unfinished_deletions
      BEGIN SELECT raise(ABORT, 'database is locked'); END`);
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    expect(await page['delete-sessions'](['b'])).toEqual({ requested: 1, deleted: 1 });
  });

  test('is done though the rest can’t be erased yet, which goes with the next look at the list', async () => {
    engine.session('talk');
    engine.message(engine.session('task'), 'user', 'secret');
    await page['record-session-background-exchange']('talk', {
      taskId: 'task',
      question: 'secret',
      answer: 'a',
      afterMessageId: 0,
    });
    const sidecar = join(home, 'desktop-session-overlays.db');
    const kept = readFileSync(sidecar);
    rmSync(sidecar);
    // A folder in place of the file can't be opened as a database, so the background exchange
    // can't be erased for now.
    mkdirSync(sidecar);
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    expect(await page['delete-sessions'](['talk'])).toEqual({ requested: 1, deleted: 1 });
    rmdirSync(sidecar);
    writeFileSync(sidecar, kept);
    // With the file back in place, reading the list finishes the rest: the exchange and the task's
    // own session go now.
    await titles();
    await settleHistory();
    const db = new DatabaseSync(sidecar);
    expect(db.prepare('SELECT count(*) AS n FROM desktop_session_background_exchanges').get()?.n).toBe(0);
    db.close();
    expect([rowsOf('talk'), rowsOf('task')]).toEqual([0, 0]);
  });
});

test('what was said before a compression is read session by session, from its end', async () => {
  engine.session('first', { end_reason: 'compression', ended_at: 5 });
  engine.session('last', { parent_session_id: 'first' });
  engine.db.exec('BEGIN');
  for (let n = 0; n < 500; n++) engine.message('first', 'user', `word ${n}`);
  engine.db.exec('COMMIT');
  const end = await page['get-earlier-session-slice']('last');
  // The slice before 'last' comes from 'first' and ends with its newest message, 'word 499'.
  expect([end?.sessionId, end?.items.at(-1)]).toMatchObject(['first', { content: 'word 499' }]);
  // The position from the first answer leads further back. Together the two slices have 500 items,
  // so none is missing or given twice.
  const begin = await page['get-earlier-session-slice']('last', 'default', end?.earlier);
  expect([...(begin?.items ?? []), ...(end?.items ?? [])]).toHaveLength(500);
  // Nothing was compressed before 'first', so the answer is null and not an empty slice.
  expect(await page['get-earlier-session-slice']('first')).toBeNull();
});

test('a conversation that the store has lost isn’t an empty one', async () => {
  engine.session('empty');
  const read = (id: string) => page['get-session-messages-slice'](id);
  // Both have no items; only `isLost` tells a session without messages from one that the store
  // doesn't know.
  expect([await read('empty'), await read('lost')]).toEqual([{ items: [] }, { items: [], isLost: true }]);
});

test('slices from the end are together the whole conversation, with all that the application adds to it', async () => {
  engine.session('long');
  engine.db.exec('BEGIN');
  const ids = Array.from({ length: 600 }, (_, n) => {
    engine.message('long', 'user', `q${n}`);
    return engine.message('long', 'assistant', `a${n}`);
  });
  // These 2000 results follow the last answer without a new prompt between them, so slices have to
  // be cut within a turn too. With the 600 pairs the store holds 3200 messages.
  for (let n = 0; n < 2000; n++) engine.message('long', 'tool', `one endless turn ${n}`);
  engine.db.exec('COMMIT');
  // The asides are tied to no message, to an early one, to one in the middle and to an id beyond
  // the last, so that they fall into different slices or onto their edges.
  for (const afterMessageId of [0, ids[3] ?? 0, ids[500] ?? 0, 99_999]) {
    const exchange = { taskId: `bg_${afterMessageId}`, question: 'by the way', answer: 'so', afterMessageId };
    expect(await page['record-session-background-exchange']('long', exchange)).toBe(true);
  }
  for (const seconds of [1100.5, 2000.5, 9000]) {
    // The clock is set for each record, because the place of a lost turn goes by its time: two
    // fall among or near the messages, and the last is far later.
    vi.spyOn(Date, 'now').mockReturnValue(seconds * 1000);
    await page['record-session-local-error']('long', { userContent: 'lost', error: `at ${seconds}` });
  }

  let slice = await page['get-session-messages-slice']('long');
  const slices = [slice.items];
  while (slice.earlier) {
    slice = await page['get-session-messages-slice']('long', undefined, slice.earlier);
    // Slices come from the end, so each earlier one is put in front.
    slices.unshift(slice.items);
  }
  // Makes sure that the conversation was really cut; a single slice would make the comparison
  // below pass without testing any edge.
  expect(slices.length).toBeGreaterThan(3);
  expect(slices.flat()).toEqual(await page['get-session-messages']('long'));
});
