/*
 * Drives the history together with the session management, against a stubbed API and a fake clock,
 * without drawing anything. `open` builds both over the shared `stored` and `folders`, shows the
 * history and lets the first reads finish. The stub looks at those two variables on each call, so
 * a test changes them midway to play a change in the store, then moves the clock on with `settle`
 * until the history notices.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CachedSession } from '../../../shared/history/sessions.ts';
import { stubApi } from '../../api.fixture.ts';
import { createSessionManagement } from '../management/controller.ts';
import { createPins } from '../management/pins.ts';
import type { MenuTarget } from '../management/types.ts';
import { createHistory } from './history.ts';
import { describeSelection } from './selection.ts';

/**
 * Both are set anew before each test, since tests alter them in place.
 */
let stored: CachedSession[];
let folders: Record<string, string[]>;
/**
 * Moves the fake clock and lets promises run in between. With 0 it just lets replies that are
 * ready arrive.
 */
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const target = (id: string) => ({ id, title: id, contextFolder: null, place: { opener: document.body } }) as MenuTarget;

beforeEach(() => {
  // The clock must be faked before `show` sets its interval, or `settle` couldn't reach it.
  vi.useFakeTimers();
  // With pages of 50, 120 rows make two full pages and leave some over, so `hasMore` is still true
  // after the second.
  stored = Array.from({ length: 120 }, (_, n) => ({ id: `s${n}`, title: `s${n}` }) as CachedSession);
  folders = { s1: ['/work'] };
});
// The tests leave the history shown, so its refresh interval has to be cleared here.
afterEach(() => void vi.clearAllTimers().useRealTimers());

/**
 * `answers` is spread last and so replaces single replies of the stub.
 */
async function open(answers: Parameters<typeof stubApi>[0] = {}) {
  stubApi({
    listCachedSessions: (limit: number, offset: number) => stored.slice(offset, offset + limit),
    syncSessionCache: (_: string, __: string, limit: number) => stored.slice(0, limit),
    getSessionDeletionOwnership: (ids: string[]) =>
      ids.map((id) => ({ id, selectedIds: [id], segmentCount: 1, projectFolders: folders[id] ?? [] })),
    ...answers,
  });
  // Tabs that hold nothing open, busy or unsent, so that they don't stand in the way of what is
  // tested.
  const tabs = {
    goOnTyping: () => false,
    openSessionIds: () => [],
    isDeletingBusySession: () => false,
    openSessionTitle: () => '',
    unsentIn: () => [],
    handleSessionDeleted() {},
    handleSessionRenamed() {},
  };
  const management = createSessionManagement({ profile: 'default', source: 'local', revision: 0 }, createPins(), tabs);
  // The reads take hold of `window.ostrelAPI` when they are created, so the stub must be in place
  // by now.
  const history = createHistory(management);
  history.show();
  await settle();
  // `ids` is a function because the rows are replaced with each change; a list taken here would go
  // stale.
  return { history, management, ids: () => history.get().rows.map(({ id }) => id) };
}

test('pages skip no conversation after a deletion, and a refresh keeps them all', async () => {
  const { history, management, ids } = await open();
  // s0 to s9 go, which leaves 40 of the 50 loaded rows. The next page must start at offset 40; at
  // 50 it would skip s50 to s59.
  const gone = stored.splice(0, 10).map(({ id }) => id);
  management.recordDeletion(gone, 'default');
  await history.loadMore();
  // Long enough for one refresh, which reads with the limit of 100 that the second page left
  // behind.
  await settle(30_000);
  expect(ids()).toEqual(stored.slice(0, 100).map(({ id }) => id));
});

test('a list that couldn’t be read is soon there by itself', async () => {
  let isHeld = true;
  const read = (_: unknown, __: unknown, limit: number) =>
    isHeld ? Promise.reject(new Error('history-unreadable')) : stored.slice(0, limit);
  // The cache is empty and the sync fails. With cached rows the list would stay in view and not
  // count as failed.
  const { history } = await open({ listCachedSessions: () => [], syncSessionCache: read });
  expect(history.get().list).toBe('failed');
  isHeld = false;
  // Nobody presses retry here: the read that `loadSessions` leaves trying in the background brings
  // the rows.
  await settle(1000);
  expect(history.get()).toMatchObject({ list: 'idle', rows: { length: 50 } });
});

test('only the last search is sent and shown', async () => {
  const slow = Promise.withResolvers();
  const searchSessions = vi.fn((query: string) => (query === 'old' ? slow.promise : [{ sessionId: query }]));
  const { history } = await open({ searchSessions });
  history.updateSearchQuery('old');
  // Exactly the pause after typing, so "old" is sent and then hangs on `slow`.
  await settle(300);
  // Each text restarts the pause, so "n" and "ne" are not sent.
  for (const text of ['n', 'ne', 'new']) history.updateSearchQuery(text);
  await settle(300);
  // The old answer arrives after the new one and must not replace it.
  slow.resolve([{ sessionId: 'old' }]);
  await settle();
  expect(searchSessions.mock.calls.map(([query]) => query)).toEqual(['old', 'new']);
  expect(history.get().hits).toMatchObject([{ id: 'new' }]);
});

test('a search begins with a few hits, tells that there are more, and shows them when asked', async () => {
  // The search asks for 21 to show 20, which tells that more follow. Asking for more raises the
  // limit by a page to 70, and 61 results fit into that.
  const found = Array.from({ length: 61 }, (_, at) => ({ sessionId: `s${at}` }));
  const { history } = await open({ searchSessions: (_: string, limit: number) => found.slice(0, limit) });
  history.updateSearchQuery('word');
  await settle(300);
  expect(history.get()).toMatchObject({ hits: { length: 20 }, moreHits: 'there' });
  await history.showMoreHits();
  expect(history.get()).toMatchObject({ hits: { length: 61 }, moreHits: 'none' });
  // Another query starts again from the small limit, not from the 70 of the one before.
  history.updateSearchQuery('words');
  await settle(300);
  expect(history.get().hits).toHaveLength(20);
});

test('"all" leaves projects out; a row that joins one, or goes out of view, leaves the selection', async () => {
  const { history } = await open();
  history.toggleSelectionMode();
  history.toggleVisibleSelection();
  // 50 rows are loaded and s1 belongs to a project, which leaves 49 chats.
  expect(describeSelection(history.get())).toMatchObject({ count: 49, projectCount: 0 });
  history.toggleSessionSelected('s1');
  folders.s2 = ['/work'];
  // The refresh reads the ownership again. s2 was ticked as a chat and now has a folder, so it is
  // dropped.
  await settle(30_000);
  // Under this filter the chats are out of view and lose their ticks. Going back to "all" doesn't
  // restore them, so s1 alone remains.
  history.changeOwnershipFilter('project');
  history.changeOwnershipFilter('all');
  history.requestDelete();
  expect(history.get().deletion).toMatchObject({ ids: ['s1'], folders: new Map([['s1', ['/work']]]) });
});

test('Shift ticks the chats between the last one and this, but none of a project’s', async () => {
  const { history } = await open();
  const selected = () => [...(history.get().selection?.keys() ?? [])].sort();
  history.toggleSelectionMode();
  // Nothing was ticked before, so Shift has no row to start from and ticks s4 alone.
  history.toggleSessionSelected('s4', true);
  expect(selected()).toEqual(['s4']);
  // Between s4 and s0 lie s1, s2 and s3; s1 is a project's and is left out.
  history.toggleSessionSelected('s0', true);
  expect(selected()).toEqual(['s0', 's2', 's3', 's4']);
  // A row that is ticked already is just unticked, Shift or not.
  history.toggleSessionSelected('s2', true);
  expect(selected()).toEqual(['s0', 's3', 's4']);
  // s1 is ticked because it was clicked itself. The last one ticked is s0, and nothing lies
  // between the two.
  history.toggleSessionSelected('s1', true);
  expect(selected()).toEqual(['s0', 's1', 's3', 's4']);
});

test('nothing can be selected whose ownership is not verified', async () => {
  // A refusal still ends the check, so nothing is pending, but no row has a verified owner and
  // none can be selected.
  const refuse = () => Promise.reject(new Error('session-deletion-upgrade-required'));
  const { history } = await open({ getSessionDeletionOwnership: refuse });
  expect(describeSelection(history.get())).toMatchObject({ pending: false, canSelect: false });
  expect(history.get().upgradeRequired).toBe(true);
});

test('a move that reads back otherwise, and a rename that its owner didn’t live to see, are told to no list', async () => {
  const saving = Promise.withResolvers<void>();
  const { management } = await open({
    setSessionContextFolder: () => true,
    getSessionContextFolder: () => '/work/',
    updateSessionTitle: () => saving.promise,
  });
  const heard = vi.fn();
  management.onChange(heard);
  // `end` is called while the title is still being saved, so the reply comes after the serving has
  // ended.
  const end = management.serve();
  await management.moveToProject(target('s0'), '/work');
  management.beginRename(target('s0'));
  management.setRenameValue('Late');
  // Not awaited, since it can't finish before `saving` is resolved further down.
  void management.confirmRename();
  end();
  saving.resolve();
  await settle();
  expect(heard).not.toHaveBeenCalled();
});

test('a conversation can be moved to every project, whatever the sidebar shows', async () => {
  const { management } = await open();
  // Two folders share the name "site" and need their parent to tell them apart, "/one/site" occurs
  // twice but is listed once, and null adds no project.
  for (const [index, contextFolder] of ['/one/site', null, '/two/site', '/one/site', '/shop'].entries())
    Object.assign(stored[index] ?? {}, { contextFolder });
  void management.openAt(target('s9'));
  await settle();
  expect([...management.get().projects]).toEqual([
    ['/one/site', 'site (/one)'],
    ['/two/site', 'site (/two)'],
    ['/shop', 'shop'],
  ]);
});
