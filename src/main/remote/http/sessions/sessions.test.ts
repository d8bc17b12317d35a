/*
 * Runs the session modules against a scripted engine, which answers by path and method and records
 * what it was asked. Many tests therefore check two things: the result, and the number of requests
 * it took. The cases cover the cached list, paging around hidden tasks, searching by reading,
 * following compressed conversations, messages with pictures, and deletion. A recurring theme is
 * that a failed line must not look like an empty or finished answer.
 */
import { basename } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { createPictureKeeper } from '../../prompt-images.ts';
import { type Answer, type Asked, reply, scriptedEngine } from '../../server.fixture.ts';
import { filterVisibleSessionSearch, listVisibleSessionPage } from '../../visible.ts';
import { commitHttpSessionDeletion, previewHttpSessionDeletion } from './deletion.ts';
import { remoteFollowSessions } from './list.ts';
import { remoteGetSessionMessageContentPage, remoteGetSessionMessages } from './messages.ts';
import { remoteSearchSessions } from './search.ts';
import { createRemoteSnapshots } from './snapshots.ts';

/**
 * Newest first: `sessions(3)` gives s0, s1 and s2, started at 3, 2 and 1, so sorting by creation
 * keeps their order.
 */
const sessions = (count: number) => Array.from({ length: count }, (_, n) => ({ id: `s${n}`, started_at: count - n }));
/**
 * Merged into a row, this makes `isListableSessionRecord` refuse it.
 */
const helper = { model_config: '{"_delegate_from":"x"}' };

/**
 * `total` counts the hidden rows as well, as paging goes by raw rows.
 */
function pageOf(rows: object[], { url: { searchParams } }: Asked) {
  const offset = Number(searchParams.get('offset'));
  return { sessions: rows.slice(offset, offset + Number(searchParams.get('limit'))), total: rows.length };
}

describe('the list', () => {
  test('is read once for all who ask, without helpers, and stands when the engine fails', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    // Only s1 is hidden, which leaves 249 of 250 to be listed.
    const rows = sessions(250).map((row, n) => (n === 1 ? { ...row, ...helper } : row));
    let now = 0;
    // Once the clock has moved, the engine gives the same 100 rows for any offset and no total, so
    // the second page brings no new id and the refresh fails.
    const { config, asked } = await scriptedEngine((it) => (now ? { sessions: sessions(100) } : pageOf(rows, it)));
    const list = createRemoteSnapshots(() => now).remoteListCachedSessions;
    // Without s1, place 248 is the last of the 249 and holds s249, so the second caller gets one
    // row though it asks for five.
    const [first, last] = await Promise.all([list(config, 2), list(config, 5, 248)]);
    expect([...first, ...last].map(({ id }) => id)).toEqual(['s0', 's2', 's249']);
    // Pages at 0, 100 and 200 cover the 250 rows. Two separate refreshes would have made six
    // requests.
    expect(asked).toHaveLength(3);

    // Exactly the time for which a list is fresh; it counts as expired from this moment on.
    now = 30_000;
    // The refresh fails, and the earlier complete list is given instead of the 100 rows.
    expect(await list(config, 300)).toHaveLength(249);
    // Another profile has its own snapshot, still without rows to fall back on, so here the
    // failure comes through.
    await expect(list({ ...config, profile: 'other' })).rejects.toThrow('pagination made no progress');
  });

  test('a refresh that began before a rename or a deletion doesn’t undo it', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    // Replies to GET wait for this promise, while the PATCH of a rename is answered at once.
    let held = Promise.resolve();
    const { config } = await scriptedEngine((it) =>
      it.method === 'GET' ? held.then(() => pageOf(sessions(2), it)) : {},
    );
    const snapshots = createRemoteSnapshots();
    await snapshots.remoteListCachedSessions(config);
    const gate = Promise.withResolvers<void>();
    held = gate.promise;
    // Not awaited: the refresh has to note the revision before the two changes raise it.
    const refreshed = snapshots.remoteListCachedSessions(config, 50, 0, { refresh: true });
    await snapshots.remoteUpdateSessionTitle(config, 's0', 'Roses');
    snapshots.forgetSessions(config, ['s1']);
    gate.resolve();
    // The late reply still holds s1 and the old title, but the revision has gone from 0 to 2. The
    // refresh drops what it read and returns the edited rows.
    expect(await refreshed).toMatchObject([{ id: 's0', title: 'Roses' }]);
  });

  test('pages and searches stay full although tasks are hidden, also those that begin meanwhile', async () => {
    const tasks = new Set(['s0']);
    const read = async (limit: number, offset = 0) => {
      // Two tasks begin while the page is being read, so a set of hidden ids taken beforehand
      // would miss them.
      tasks.add('s1').add('s2');
      return sessions(9).slice(offset, offset + limit);
    };
    const page = { hidden: () => new Set(tasks), limit: 3, defaultLimit: 3 };
    // With s0 to s2 hidden, the visible ones start at s3; offset 1 skips that one and gives s4 to
    // s6.
    expect(await listVisibleSessionPage(read, { ...page, offset: 1 })).toMatchObject(sessions(9).slice(4, 7));
    // This reader ignores limit and offset and has a single visible row, so filling the page must
    // come to an end by itself.
    expect(await listVisibleSessionPage(async () => sessions(4), page)).toMatchObject([{ id: 's3' }]);

    // s0 is visible again, while the next read hides s1 and s2 once more.
    tasks.clear();
    const search = async (limit: number) => (await read(limit)).map(({ id }) => ({ sessionId: id }));
    expect((await filterVisibleSessionSearch(search, page)).map((hit) => hit.sessionId)).toEqual(['s0', 's3', 's4']);
  });
});

describe('a search by reading', () => {
  const engine = (answer: Answer) => {
    // Five hidden rows leave 70 of the first 75; s88 is found only if the scan goes on to the
    // second page.
    const rows = sessions(90).map((row, n) => (n < 5 ? { ...row, ...helper } : row));
    return scriptedEngine(
      (it, response) => (it.url.pathname === '/api/sessions' ? pageOf(rows, it) : answer(it, response)),
      {
        service: 'api-server',
      },
    );
  };

  test('goes on behind a page that hidden rows have made short', async () => {
    const { config } = await engine(({ url }) => ({
      messages: [{ role: 'user', content: url.pathname.includes('s88') ? 'Red Roses' : 'nothing' }],
    }));
    const hits = await remoteSearchSessions(config, { query: ' roses ', limit: 5 });
    expect(hits).toMatchObject([{ sessionId: 's88', snippet: 'Red <<Roses>>' }]);
  });

  test('ends when it is told to, and a lost line isn’t "nothing found"', async () => {
    const ending = new AbortController();
    // The first history asked for ends the search.
    const { config, asked } = await engine(() => ending.abort(new Error('newer')));
    await expect(remoteSearchSessions(config, { query: 'x', limit: 5, signal: ending.signal })).rejects.toThrow(
      'newer',
    );
    // One page of the list and one group of four histories; a second group must not begin.
    expect(asked.length).toBeLessThanOrEqual(5);

    // The list is still answered, but the line breaks with the first history. With no hit yet, the
    // search has to throw.
    const cut = await engine(({ request }) => void request.socket.destroy());
    await expect(remoteSearchSessions(cut.config, { query: 'x', limit: 5 })).rejects.toThrow('can’t be reached');
  });
});

test('sessions are followed to where their conversation stands; a lost line isn’t "gone"', async () => {
  const answers: Record<string, object> = {
    '/api/sessions/old/latest-descendant': { session_id: 'new' },
    '/api/sessions/new': { id: 'new', title: 'Roses', started_at: 7 },
    // An engine that can't tell where it went on.
    '/api/sessions/plain': { session: { id: 'plain', title: 'Tulips', started_at: 8 } },
  };
  const { config } = await scriptedEngine((asked, response) => {
    const { pathname } = asked.url;
    // A 404 says that a session is gone, which leaves it out of the result; a 500 says nothing
    // about it and must reject.
    const status = pathname.includes('broken') ? 500 : 404;
    return answers[pathname] ?? reply(status, { detail: 'Session not found' })(asked, response);
  });
  expect(await remoteFollowSessions(config, ['old', 'gone', 'plain'])).toMatchObject([
    { askedId: 'old', session: { id: 'new', title: 'Roses' } },
    { askedId: 'plain', session: { id: 'plain', title: 'Tulips' } },
  ]);
  await expect(remoteFollowSessions(config, ['broken'])).rejects.toThrow();
});

test('what was said before a compression is found, as far as the engine names the earlier session', async () => {
  // The later session opens with this summary, which lacks the word "roses"; only the earlier
  // session can give the match.
  const summary = '[CONTEXT COMPACTION — REFERENCE ONLY] Earlier turns were compacted';
  const starts: Record<string, number> = { first: 1, last: 2 };
  const said: Record<string, string> = { first: 'Red roses', last: summary };
  const far = (namesSegments: boolean) =>
    scriptedEngine(
      (it, response) => {
        // '/api/sessions/last/messages' splits into '', 'api', 'sessions', 'last' and 'messages',
        // so the first three are skipped.
        const [, , , id = '', part] = it.url.pathname.split('/');
        // The chain of segments comes from a path under 'deletion', which stands where a session
        // id otherwise would.
        if (id === 'deletion') {
          const items = [{ id: 'last', segment_ids: ['last', 'first'] }];
          return namesSegments ? { version: 1, revision: 'r', items } : reply(404, '')(it, response);
        }
        if (part) return { messages: [{ role: 'user', content: said[id] }] };
        return id ? { id, started_at: starts[id] } : { sessions: [{ id: 'last', started_at: 2 }] };
      },
      { service: 'api-server' },
    );
  const found = await remoteSearchSessions((await far(true)).config, { query: 'roses', limit: 5 });
  // The snippet is from `first`, the id from `last`, where the conversation now stands.
  expect(found).toMatchObject([{ sessionId: 'last', snippet: 'Red <<roses>>' }]);
  // Without the chain the earlier text is out of reach: no hit, but no error either.
  expect(await remoteSearchSessions((await far(false)).config, { query: 'roses', limit: 5 })).toEqual([]);
});

test('a long result without an id has further pages, and a picture is fetched once', async () => {
  const prompt = { role: 'user', content: 'Look\n[Image attached at: /far/a.png]' };
  const path = (number: number) => `/far/images/upload_20260102_030405_${number}.png`;
  const sent = { role: 'user', content: `Look\n@image:${path(1)}\n@image:"${path(2)}"` };
  // The rows have no ids, so this fourth one gets 4 from its place. Each emoji takes two UTF-16
  // units, which shows whether pages are counted in characters or in units.
  const data = [prompt, prompt, sent, { role: 'tool', content: `${'🙂'.repeat(65_536)}end` }];
  // One reply serves both kinds of request: `data` for the messages, `data_url` for a picture.
  // 'AAAA' decodes to three bytes, hence the size 3 below.
  const { config, asked } = await scriptedEngine(() => ({ data, data_url: 'data:image/png;base64,AAAA' }));
  const keepPictures = createPictureKeeper();
  const source = { transport: 'remote', profile: 'default', locator: '' } as const;
  const read = () => remoteGetSessionMessages(config, 'a/b', source, keepPictures);
  const items = await read();
  const shown = { content: 'Look', attachments: [{ name: 'a.png', size: 3 }] };
  expect(items).toMatchObject([
    shown,
    shown,
    { content: sent.content, attachments: [{ name: basename(path(1)) }, { name: basename(path(2)) }] },
    { contentRef: { messageId: 4 } },
  ]);
  const [messages, ...media] = asked.map(({ url }) => url.searchParams.get('path') ?? url.pathname);
  // The picture requests are sorted because their order isn't fixed. `a.png` appears once although
  // two messages show it.
  expect([messages, media.sort()]).toEqual(['/api/sessions/a%2Fb/messages', ['/far/a.png', path(1), path(2)]]);
  expect(await read()).toEqual(items);
  // One request for messages and three for pictures, then only the messages again: the second read
  // takes its pictures from the keeper.
  expect(asked).toHaveLength(5);
  // The offset stands behind the 65,536 emojis, so just "end" is left.
  expect(await remoteGetSessionMessageContentPage(config, 'a/b', 4, 65_536)).toMatchObject({ text: 'end' });
});

describe('deletion', () => {
  const item = (id: string, ...segment_ids: string[]) => ({ id, segment_ids });
  // Both sessions belong to one chain, so deleting the two removes a single conversation.
  const items = [item('a', 'a', 'b'), item('b', 'a', 'b')];
  const preview =
    (given: unknown): Answer =>
    () => ({ version: 1, revision: 'r', items: given, id: 'a', profile: 'default' });
  const refusal = (status: number, code: string) => reply(status, { version: 1, committed: false, error: { code } });

  // Each answer fails to prove what the two sessions belong to, and the preview must refuse rather
  // than plan with a guess.
  test.each<[string, Answer, string]>([
    ['an older engine', reply(405, ''), 'upgrade-required'],
    ['an unknown session', reply(404, { detail: 'Session not found' }), 'ownership-unavailable'],
    ['an item too few', preview(items.slice(1)), 'ownership-unavailable'],
    ['a chain without its own id', preview([item('a', 'x'), item('b', 'b')]), 'ownership-unavailable'],
    ['a session in two chains', preview([item('a', 'a', 'x'), item('b', 'b', 'x')]), 'ownership-unavailable'],
    ['another profile’s session', () => ({ version: 1, revision: 'r', items, id: 'a' }), 'ownership-unavailable'],
  ])('no preview: %s', async (_, answer, code) => {
    const { config } = await scriptedEngine(answer);
    await expect(previewHttpSessionDeletion(config, ['a', 'b'])).rejects.toThrow(`session-deletion-${code}`);
  });

  // Only a reply that confirms the planned count and chains is a success. A reply that leaves open
  // what was deleted becomes 'result-unknown', not 'not-written'.
  test.each<[string, Answer, string | undefined]>([
    ['the plan', () => ({ version: 1, deleted_count: 1, items }), undefined],
    ['another count', () => ({ version: 1, deleted_count: 2, items }), 'result-unknown'],
    [
      'other chains',
      () => ({ version: 1, deleted_count: 1, items: [item('a', 'a'), item('b', 'b')] }),
      'result-unknown',
    ],
    ['a changed scope', refusal(409, 'session_deletion_scope_unknown'), 'scope-changed'],
    ['an invalid request', refusal(400, 'session_deletion_invalid_request'), 'not-written'],
    ['a proxy’s error', reply(502, ''), 'result-unknown'],
  ])('a commit answered with %s', async (_, answer, code) => {
    const { config } = await scriptedEngine((it, response) =>
      (it.body.revision ? answer : preview(items))(it, response),
    );
    const plan = await previewHttpSessionDeletion(config, ['a', 'b']);
    // Both rows name 'a' as the selected session, as a and b share a chain.
    expect(plan).toMatchObject({ conversations: 1, rows: [{ selected_id: 'a' }, { selected_id: 'a' }] });
    const failure = await commitHttpSessionDeletion(config, ['a', 'b'], plan).catch((error) => error.message);
    // For the successful case `code` is undefined, and so is the expected message.
    expect(failure).toBe(code && `session-deletion-${code}`);
  });
});
