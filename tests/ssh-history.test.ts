/** The programs that read and delete conversations, on a real host and by its own Python and SQLite. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { historyChannels } from '../src/bridge/channels/history.ts';
import type { Handlers } from '../src/bridge/index.ts';
import { getConnectionConfig } from '../src/main/engine-files/index.ts';
import { createEngineStore, type EngineStore, structured } from '../src/main/history/engine-store.fixture.ts';
import { persistSessionBackgroundTaskOwnership } from '../src/main/history/overlays/index.ts';
import { closeSshLine } from '../src/main/remote/ssh/current.ts';
import { createSshHistoryHandlers } from '../src/main/remote/ssh/history/handlers.ts';
import { sshProjectFileHandlers as files } from '../src/main/remote/ssh/project-files.ts';
import type { HistoryItem, HistoryToolResultItem } from '../src/shared/history/items.ts';
import { matchesSessionListScope } from '../src/shared/history/sessions.ts';
import { hasSshd, startSshHost } from './ssh-host.ts';

// Vitest hoists this above the imports, so the handlers get the mocked module too. Everything but
// `getConnectionConfig` stays real, and `connect` decides what that one returns.
vi.mock('../src/main/engine-files/index.ts', async (original) => ({
  ...(await original()),
  getConnectionConfig: vi.fn(),
}));

type Channels = Required<Handlers<typeof historyChannels>>;
/**
 * `Extract` keeps the callable part of each handler's type, so that the tests can call `api[...]`
 * directly.
 */
type Calls = { [Name in keyof Channels]: Extract<Channels[Name], (...args: never[]) => unknown> };

describe.skipIf(!hasSshd)('conversations on an SSH host', () => {
  let host: Awaited<ReturnType<typeof startSshHost>>;
  let store: EngineStore;
  let revision = 0;
  // Each request captures `revision` and gets back a check that holds only as long as the number
  // is unchanged. Raising it while a request is under way therefore makes its answer one for a
  // former connection.
  const api = createSshHistoryHandlers(() => {
    const captured = revision;
    return () => captured === revision;
  }) as unknown as Calls;
  const home = () => join(host.home, '.ostrel');
  const ids = (rows: { id: string }[]) => rows.map((row) => row.id);
  // Flattens the rows into one list of column values, row after row: one row with two columns
  // gives two entries.
  const stored = (sql: string) => store.db.prepare(sql).all().flatMap(Object.values);
  const said = (items: HistoryItem[]) => items.map((item) => ('content' in item ? item.content : item.kind));
  const connect = (sshChatTransport: string) =>
    vi.mocked(getConnectionConfig).mockReturnValue({ mode: 'ssh', ssh: host.login, sshChatTransport } as never);
  // Marks a session that ended by compression. A session that names it as its parent then
  // continues the same conversation.
  const COMPRESSED = { end_reason: 'compression', ended_at: 2000 };

  // The database is closed before its files go. The `-wal` and `-shm` files must go with it, or
  // SQLite could take them for the log of the next store made at the same path; `force` allows for
  // those that do not exist.
  function removeStore(): void {
    store.close();
    for (const end of ['', '-wal', '-shm']) rmSync(join(home(), `state.db${end}`), { force: true });
  }

  beforeAll(async () => {
    host = await startSshHost();
    // Puts the host's own `ssh` wrapper first, with its separate settings and known hosts.
    vi.stubEnv('PATH', host.PATH);
    // The local engine home is another folder than the one on the host where `createEngineStore`
    // writes, so rows read from the local one would not be those the tests expect.
    vi.stubEnv('OSTREL_HOME', join(host.home, '../near home'));
  });
  beforeEach(() => {
    connect('auto');
    store = createEngineStore(home());
  });
  // A test that fails between `removeStore` and making the next store leaves a closed one behind,
  // and closing that again would throw.
  afterEach(() => void (store.db.isOpen && removeStore()));
  afterAll(async () => {
    closeSshLine();
    await host.stop();
    vi.unstubAllEnvs();
  });

  test('are listed by activity, a compressed one once and under its name, without helpers and tasks', async () => {
    store.message(store.session('spoke'), 'user', structured(['Roses need pruning']), { timestamp: 5000 });
    // None of these four timestamps counts as activity, so the session takes its place by
    // `started_at`: 3000, behind the 5000 of the message in `spoke`.
    for (const timestamp of [0, -1, 'late', Infinity]) store.message('timeless', 'assistant', 'x', { timestamp });
    store.session('timeless', { started_at: 3000, source: '' });
    store.session('first', { ...COMPRESSED, title: 'Garden' });
    store.session('second', { parent_session_id: 'first' });
    store.session('tie');
    // The helper is known by `_delegate_from` in its `model_config`, the task by the ownership
    // recorded for it on the next line. Neither may appear among the rows.
    store.session('helper', { parent_session_id: 'spoke', model_config: '{"_delegate_from":"spoke"}' });
    await persistSessionBackgroundTaskOwnership('spoke', store.session('task'), 'why?', 'default');

    const rows = await api['list-cached-sessions']();
    expect(rows.map(({ id, title, source }) => [id, title, source])).toEqual([
      ['spoke', 'Roses need pruning', 'desktop'],
      ['timeless', 'timeless', 'cli'],
      ['tie', 'tie', 'desktop'],
      ['second', 'Garden', 'desktop'],
    ]);
    // A limit of 2 after an offset of 1 gives the second and third of the four rows.
    expect(ids(await api['list-sessions'](2, 1))).toEqual(['timeless', 'tie']);
    // An id from before a compression leads to the row of the session that continues it; an
    // unknown id is left out of the answer and is no error.
    expect(await api['follow-sessions'](['first', 'gone'])).toEqual([{ askedId: 'first', session: rows[3] }]);
  });

  test('each scope holds there what it holds here, also beyond one batch', async () => {
    // Five sources by five initiators by nine copies make the 225 sessions expected below, with a
    // null and an empty initiator among them.
    for (const source of ['desktop', 'cron', 'telegram', 'cli', 'new']) {
      for (const initiator_kind of [null, '', 'desktop_user', 'automation', 'robot']) {
        for (let copy = 0; copy < 9; copy++)
          store.session(`${source}-${initiator_kind}-${copy}`, { source, initiator_kind });
      }
    }
    const all = await api['list-cached-sessions'](1000);
    expect(all).toHaveLength(225);
    for (const scope of [
      'sidebar',
      'history',
      'desktop_user',
      'automation',
      'scheduled',
      'channels',
      'other',
    ] as const) {
      // The local predicate sets the standard for the query on the host. Comparing the lists of
      // ids checks the order as well as the selection, so a change to a scope has to be made on
      // both sides.
      const expected = all.filter((row) => matchesSessionListScope(row, scope));
      expect(ids(await api['sync-session-cache']('default', scope, 1000)), scope).toEqual(ids(expected));
    }
  });

  test('are found by title, id and active messages, whatever the text looks like', async () => {
    // Quotes, a comment mark and an SQL statement: the text has to reach both Python and SQLite as
    // plain data, and is searched for literally further down.
    const text = `'); DROP TABLE sessions; --"""`;
    store.message(store.session('a', { started_at: 1 }), 'user', `ROSE ${text}${'🌹'.repeat(600)}`);
    store.session('b', { started_at: 2, title: 'Roses', source: 'cron' });
    store.session('rose-123456', { started_at: 3 });
    store.message(store.session('undone'), 'user', 'rose', { active: 0 });
    const hits = await api['search-sessions']('rose');
    // The hits come with the latest start first: one by id, one by title, one by message.
    // Spreading counts code points, so a rose is one character although it takes two UTF-16 units,
    // and the long message is cut at 500. The inactive message in `undone` gives no hit.
    expect(hits.map(({ snippet }) => [...snippet].length)).toEqual(['Session 123456'.length, 'Roses'.length, 500]);
    expect(await api['search-sessions'](text)).toMatchObject([{ sessionId: 'a' }]);
    // Only what a reader would see is searched. `anna` occurs just in the image's path and `nswer`
    // just in a JSON key, so both find nothing, and the snippet for `cat` comes without the image
    // line.
    store.message(store.session('seen'), 'user', 'Whose cat?\n@image:/home/anna/images/upload_20260102_030405_1.png');
    store.message(store.session('told'), 'tool', '{"answer": "Green tea"}', { tool_name: 'clarify' });
    // The question contains `milk` as well, yet the snippet has to be the reply.
    const otherwise = '{"question": "Which milk?", "reply": "Oat milk", "error": ""}';
    store.message(store.session('told otherwise'), 'tool', otherwise, { tool_name: 'clarify' });
    expect([...(await api['search-sessions']('anna')), ...(await api['search-sessions']('nswer'))]).toEqual([]);
    expect(await api['search-sessions']('cat')).toMatchObject([{ snippet: 'Whose cat?' }]);
    expect(await api['search-sessions']('green')).toMatchObject([{ snippet: 'Green tea' }]);
    expect(await api['search-sessions']('milk')).toMatchObject([{ snippet: 'Oat milk' }]);
    expect(await api['search-sessions']('rose', 5, 'default', 'scheduled')).toMatchObject([{ sessionId: 'b' }]);
  });

  test('open at their last session that has messages, and never at a branch or in a circle', async () => {
    store.message(store.session('a', COMPRESSED), 'user', 'old');
    // Opening `a` passes through `b`, which has no messages, and stops at `c`, since `empty` has
    // none either. `fork` starts later than the others and has a message, but `_branched_from`
    // makes it a conversation of its own.
    store.session('b', { ...COMPRESSED, parent_session_id: 'a' });
    store.message(store.session('c', { parent_session_id: 'b' }), 'user', 'new');
    store.message('c', 'user', 'undone', { active: 0 });
    store.session('empty', { parent_session_id: 'c' });
    store.message(
      store.session('fork', { parent_session_id: 'c', started_at: 9000, model_config: '{"_branched_from":"c"}' }),
      'user',
      'fork',
    );
    // A session that is its own parent must end the walk instead of keeping it going for ever.
    store.message(store.session('loop', { ...COMPRESSED, parent_session_id: 'loop' }), 'user', 'loop');
    expect(said(await api['get-session-messages']('a'))).toEqual(['new']);
    expect(said(await api['get-session-messages']('loop'))).toEqual(['loop']);
  });

  test('what was said before a compression is found and read', async () => {
    store.message(store.session('first', { ...COMPRESSED, title: 'Garden' }), 'user', 'An old rose');
    store.message(store.session('second', { ...COMPRESSED, parent_session_id: 'first' }), 'user', 'A summary');
    store.message(store.session('last', { parent_session_id: 'second' }), 'user', 'Another summary');
    // A match in any segment is reported under the last session and the title of the first, while
    // the snippet stays that of the segment where the text was found.
    const hit = { sessionId: 'last', title: 'Garden' };
    expect(await api['search-sessions']('old rose')).toMatchObject([{ ...hit, snippet: 'An old rose' }]);
    expect(await api['search-sessions']('garden')).toMatchObject([hit]);
    // Each call goes back by one segment, from `last` to `second` to `first`, and null says that
    // nothing came before.
    const earlier = async (id: string) => await api['get-earlier-session-slice'](id, 'default');
    expect(await earlier('last')).toMatchObject({ sessionId: 'second', items: [{ content: 'A summary' }] });
    expect(await earlier('second')).toMatchObject({ sessionId: 'first', items: [{ content: 'An old rose' }] });
    expect(await earlier('first')).toBeNull();
  });

  // Pages are counted in code points. Two of these make 200,000, which at 65,536 a page is four
  // pages; counted in UTF-16 units it would be 400,000 and seven pages.
  const ROSES = '🌹'.repeat(100_000);
  const IMAGE = { type: 'image_url', image_url: { url: 'data:image/png;base64,eA==' } };
  test.each([
    ['exactly a page', 'x'.repeat(65_536), undefined, 1],
    ['one more', 'x'.repeat(65_537), undefined, 2],
    ['emoji', ROSES + ROSES, undefined, 4],
    ['a zero character', `a\0${ROSES}`, undefined, 2],
    ['parts', structured([ROSES, '', IMAGE, { type: 'TEXT', text: ROSES }]), `${ROSES}\n\n${ROSES}`, 4],
    ['one text behind the marker', structured(ROSES), ROSES, 2],
  ])('a long tool result comes in pages: %s', async (kind, content, text, pages) => {
    store.message(store.session('s'), 'tool', content);
    const [item] = (await api['get-session-messages']('s')) as [HistoryToolResultItem];
    expect(item.attachments?.length).toBe(kind === 'parts' ? 1 : undefined);
    // Its further pages are still there when the conversation has moved on.
    store.message(store.session('next', { parent_session_id: 's' }), 'user', 'summary');
    const read = [item.content];
    // A result that fits in one page has no `contentRef`, so the loop does not run. Otherwise the
    // offset is the number of pages read times 65,536, which holds because each page but the last
    // is full.
    for (let ref = item.contentRef; ref; ) {
      const page = await api['get-session-message-content-page'](ref, read.length * 65_536);
      read.push(page.text);
      if (!page.hasMore) ref = undefined;
    }
    expect([read.length, read.join('') === (text ?? content)]).toEqual([pages, true]);
  });

  test('a long conversation comes in slices that begin with a question and add up to the whole', async () => {
    store.session('s');
    // One transaction for all 1000 messages spares a commit for each of them.
    store.db.exec('BEGIN');
    for (let turn = 0; turn < 500; turn++)
      for (const role of ['user', 'assistant']) store.message('s', role, `${turn}`);
    store.db.exec('COMMIT');
    const slices = [await api['get-session-messages-slice']('s')];
    // Each slice carries the position from which the one before it is read, and the first slice of
    // the conversation carries none. Putting each at the front keeps the order, so that the joined
    // items can equal the whole.
    while (slices[0]?.earlier)
      slices.unshift(await api['get-session-messages-slice']('s', 'default', slices[0].earlier));
    expect(slices.map(({ items }) => items[0]?.kind)).toEqual(['user', 'user', 'user']);
    expect(slices.flatMap(({ items }) => items)).toEqual(await api['get-session-messages']('s'));
  });

  test('no store is an empty one, and an older engine’s is read too', async () => {
    store.session('empty');
    const read = (id: string) => api['get-session-messages-slice'](id);
    // A session without messages is empty, while an id that the store does not know is reported as
    // lost.
    expect([await read('empty'), await read('lost')]).toEqual([{ items: [] }, { items: [], isLost: true }]);
    removeStore();
    expect([
      await api['list-sessions'](),
      await api['search-sessions']('x'),
      await api['get-session-messages']('s'),
    ]).toEqual([[], [], []]);
    // Reading takes a missing store for an empty one, but a deletion cannot be previewed without
    // the store that would show what belongs to it.
    await expect(api['preview-session-deletion'](['s'])).rejects.toThrow('session-deletion-ownership-unavailable');
    store = createEngineStore(home(), { old: true });
    store.message(store.session('s', { ended_at: 5, end_reason: 'cli_close' }), 'user', 'hello');
    expect(await api['list-cached-sessions'](5, 0, 'default', 'sidebar')).toMatchObject([{ title: 'hello' }]);
    expect(said(await api['get-session-messages']('s'))).toEqual(['hello']);
    // The same ended session counts as finished over the legacy transport only, and there its
    // title cannot be changed.
    expect(await api['is-finished-history']('s', 'default')).toBe(false);
    connect('legacy');
    expect(await api['is-finished-history']('s', 'default')).toBe(true);
    await expect(api['update-session-title']('s', 'x')).rejects.toMatchObject({
      code: 'ssh-needs-dashboard',
    });
    // An unknown id counts as requested but not as deleted, and does not hold up the other.
    expect(await api['delete-sessions'](['s', 'gone'])).toEqual({ requested: 2, deleted: 1 });
  });

  test('an unknown profile and an answer for a former connection are no history', async () => {
    await expect(api['list-sessions'](5, 0, 'nobody')).rejects.toThrow('ssh-history-source-unavailable');
    const late = api['list-sessions']();
    // Nothing is awaited between the request and this line, so the request is still under way when
    // its connection becomes a former one. The number need not be set back, since later requests
    // capture the new one.
    revision += 1;
    await expect(late).rejects.toThrow('ssh-history-source-unavailable');
  });

  test('a home that has moved is read where it is now, and spoils a preview', async () => {
    store.session('s');
    expect(await api['list-sessions']()).toHaveLength(1);
    const { token } = await api['preview-session-deletion'](['s']);
    const launcher = readFileSync(host.launcher, 'utf8');
    // The shell on the host expands `$HOME`, so the launcher now names the folder above `.ostrel`,
    // which has no store. The list turns out empty, and the token from the preview no longer fits
    // the place.
    writeFileSync(host.launcher, `#!/bin/sh\necho "Profile: default"; echo "Path: $HOME"`);
    try {
      expect(await api['list-sessions']()).toEqual([]);
      await expect(api['delete-session']('s', 'default', token)).rejects.toThrow('session-deletion-scope-changed');
    } finally {
      // The tests share one host, so the launcher has to be put back even when an expectation
      // fails.
      writeFileSync(host.launcher, launcher);
    }
  });

  test('a deletion takes the segments and their helpers, and leaves branches and shared prompts', async () => {
    store.db.exec(`CREATE TABLE system_prompts (hash TEXT); INSERT INTO system_prompts VALUES ('own'), ('shared')`);
    store.session('a', { ...COMPRESSED, system_prompt_hash: 'own' });
    store.session('b', { parent_session_id: 'a', system_prompt_hash: 'shared' });
    store.session('tool', { parent_session_id: 'b', source: 'tool' });
    store.session('fork', {
      parent_session_id: 'b',
      model_config: '{"_branched_from":"b"}',
      system_prompt_hash: 'shared',
    });
    for (const id of ['a', 'b', 'tool', 'fork']) store.message(id, 'user', id);
    // Asking for `b` covers `a` too, the segment before it: two segments, but one conversation in
    // the count of deletions.
    const { token, conversations } = await api['preview-session-deletion'](['b']);
    expect(conversations).toMatchObject([{ id: 'b', segmentCount: 2 }]);
    expect(await api['delete-sessions'](['b'], 'default', token)).toEqual({ requested: 1, deleted: 1 });
    // The fork survives without its parent. The prompt `shared` stays because the fork still uses
    // it, while `own` goes with its last session.
    expect(stored('SELECT id, parent_session_id FROM sessions')).toEqual(['fork', null]);
    expect(stored('SELECT content FROM messages UNION ALL SELECT hash FROM system_prompts')).toEqual([
      'fork',
      'shared',
    ]);
  });

  test('nothing is deleted from a store that is busy or has changed, and one may try again', async () => {
    store.session('a', COMPRESSED);
    const preview = async () => (await api['preview-session-deletion'](['a'])).token;
    // Both tokens are taken before anything changes: one for the attempt on a busy store, the
    // other for the attempt on a changed one.
    const [first, second] = [await preview(), await preview()];
    // Takes SQLite's write lock at once and holds it until the commit, so the deletion on the host
    // cannot write meanwhile.
    store.db.exec('BEGIN IMMEDIATE');
    await expect(api['delete-session']('a', 'default', first)).rejects.toThrow('session-deletion-ssh-not-written');
    // This continues `a`, so the second token no longer covers all that a deletion would take. A
    // new preview does, and then both sessions go.
    store.session('b', { parent_session_id: 'a' });
    store.db.exec('COMMIT');
    await expect(api['delete-session']('a', 'default', second)).rejects.toThrow('session-deletion-scope-changed');
    expect(stored('SELECT id FROM sessions')).toEqual(['a', 'b']);
    await api['delete-session']('a', 'default', await preview());
    expect(stored('SELECT id FROM sessions')).toEqual([]);
  });

  test('a deletion that the store refuses, as on a full disk, can be tried again', async () => {
    store.message(store.session('full'), 'user', 'kept');
    // `FAIL` stops the statement with an error but does not take back what the transaction did
    // before it. The message must still be there afterwards, whatever the order of the deletes.
    store.db.exec("CREATE TRIGGER refuse BEFORE DELETE ON sessions BEGIN SELECT RAISE(FAIL, 'full'); END");
    await expect(api['delete-session']('full')).rejects.toThrow('session-deletion-ssh-not-written');
    expect(stored('SELECT content FROM messages')).toEqual(['kept']);
    store.db.exec('DROP TRIGGER refuse');
    await api['delete-session']('full');
  });

  test('a deletion without a clear answer is undone as a whole, and stays held', async () => {
    store.message(store.session('held'), 'user', 'kept');
    // `IGNORE` skips the row without an error, so the statement seems to succeed while the session
    // remains. The outcome counts as unknown, and a second attempt is turned away.
    store.db.exec('CREATE TRIGGER keep BEFORE DELETE ON sessions BEGIN SELECT RAISE(IGNORE); END');
    await expect(api['delete-session']('held')).rejects.toThrow('session-deletion-ssh-result-unknown');
    expect(stored('SELECT content FROM messages')).toEqual(['kept']);
    await expect(api['delete-session']('held')).rejects.toThrow('session-deletion-in-progress');
  });

  test('the files of a chat’s folder are those of the host', async () => {
    const at = (name: string) => join(host.home, 'work', name);
    mkdirSync(at('z'), { recursive: true });
    // A link to a folder is listed as a folder, and folders come before files. The name with
    // `$(id)` would change if a shell expanded it on the way.
    symlinkSync(at('z'), at('link'));
    writeFileSync(at('a$(id).png'), 'ab新话');
    execFileSync('mkfifo', [at('pipe')]);
    const entries = await files['read-directory']('~/work');
    expect(entries?.map(({ name, isDirectory }) => name + (isDirectory ? '/' : ''))).toEqual([
      'link/',
      'z/',
      'a$(id).png',
      'pipe',
    ]);
    // Six bytes hold `ab` and the three bytes of `新`, plus one byte of `话`. The broken character
    // is dropped and the content marked as truncated.
    expect(await files['read-file'](at('a$(id).png'), 6)).toEqual({ content: 'ab新', truncated: true });
    expect(await files['read-image-file'](at('a$(id).png'))).toBe('data:image/png;base64,YWLmlrDor50=');
    // Opening a pipe that has no writer would block, so it has to be answered with null, like a
    // folder that does not exist.
    expect([await files['read-file'](at('pipe')), await files['read-directory'](at('none'))]).toEqual([null, null]);
  });
});
