/*
 * Checks the grouping, folder names and time labels as plain functions, then the whole list drawn
 * inside its session management provider over a stubbed API. The list tests share one array of 75
 * rows, served in slices as the cache and whole or in part as the refresh. The observer is
 * replaced by a fake that keeps its callback in `reachEnd`, so a test reaches the end of the list
 * by calling it. A test that changes the shared array has to put it back.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { CachedSession } from '../../../shared/history/sessions.ts';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import { SessionManagementProvider, useSessionManagement } from '../../sessions/index.ts';
import { raise } from '../../window-events.ts';
import { RecentSessions as List, type RecentSessionsProps } from './recent-sessions.tsx';
import { folderName, groupSessionsByWorkspace, type SidebarSessionRow } from './rows.ts';
import { sidebarTime } from './time.ts';

/**
 * Built from local date parts, noon on 15 June, so the expected day labels hold in any time zone.
 */
const NOW = new Date(2026, 5, 15, 12).getTime();
/**
 * The id doubles as the title, which lets the tests find a row on screen by its id.
 */
const row = (id: string, lastActivityAt: number, contextFolder: string | null = null) =>
  ({ id, title: id, startedAt: 1, lastActivityAt, contextFolder }) as SidebarSessionRow;

test('projects stand by their latest work, pinned or not; a pinned row shows once', () => {
  // Paths are trimmed before grouping: '/w/one ' and '/w/one' make one project, while the lone
  // space of 'e' counts as no folder and puts it among the chats.
  const rows = [row('a', 5, '/w/one '), row('b', 9, '/w/two'), row('c', 2, '/w/one'), row('d', 7), row('e', 1, ' ')];
  const { pinned, projects, chats } = groupSessionsByWorkspace(rows, new Set(['b']));
  expect(pinned.map(({ id }) => id)).toEqual(['b']);
  // '/w/two' is absent, as its sole row is pinned and a project needs at least one unpinned row.
  expect(projects.map(({ name, sessions }) => [name, ...sessions.map(({ id }) => id)])).toEqual([['one', 'a', 'c']]);
  expect(chats.map(({ id }) => id)).toEqual(['d', 'e']);
  // Now 'f' gives '/w/two' a group. Its own time is 1, but the pinned 'b' counts with 9, so it
  // comes before '/w/one' with 5.
  const both = groupSessionsByWorkspace([...rows, row('f', 1, '/w/two')], new Set(['b']));
  expect(both.projects.map(({ name }) => name)).toEqual(['two', 'one']);
});

// Empty parts are dropped, so a closing separator doesn't matter. For '/' no part is left, and the
// path itself becomes the name.
test.each([
  ['/home/ada/atlas', 'atlas'],
  ['C:\\work\\proj\\', 'proj'],
  ['/', '/'],
])('the folder %s is called %s', (path, name) => expect(folderName(path)).toBe(name));

// The cases sit on the borders: 59,999 ms is still "just now" and 60,000 ms is a minute; at seven
// full days the label turns into a date. Times are divided by 1000 because sidebarTime takes the
// activity in seconds but the present in milliseconds.
test.each([
  ['59 seconds ago', NOW - 59_999, 'just now'],
  ['a minute ago', NOW - 60_000, '1m ago'],
  ['a day ago, never "yesterday"', NOW - 86_400_000, '1d ago'],
  ['a week ago', NOW - 604_800_000, 'Jun 8'],
  ['last year', new Date(2025, 2, 3, 12).getTime(), 'Mar 3, 2025'],
  ['in the future', NOW + 90_000, 'Jun 15'],
])('%s', (_, time, label) => expect(sidebarTime(time / 1000, NOW, 'en', 'just now')).toBe(label));

test('a conversation without a time has no label', () => expect(sidebarTime(0, NOW, 'en', '')).toBeNull());

type Props = Omit<RecentSessionsProps, 'management'> & { profile: string; source: 'local' | 'remote' };
const tabs = {
  goOnTyping: () => false,
  openSessionIds: () => [],
  isDeletingBusySession: () => false,
  openSessionTitle: () => '',
  unsentIn: () => [],
  handleSessionDeleted() {},
  handleSessionRenamed() {},
};
/**
 * The list is drawn only once the provider hands out a controller.
 */
function Managed(props: Props) {
  const management = useSessionManagement();
  return management && <List {...props} management={management} />;
}
const RecentSessions = (props: Props) => (
  <SessionManagementProvider {...props} revision={0} tabs={tabs}>
    <Managed {...props} />
  </SessionManagementProvider>
);

describe('the list', () => {
  // Activity falls from 1000 to 926, so the order by activity is the order by index. With pages of
  // 30, the rows fill two pages and leave 15 for a third.
  const all = Array.from({ length: 75 }, (_, index) => row(`s${index}`, 1000 - index) as CachedSession);
  const cached = (limit: number, offset: number) => all.slice(offset, offset + limit);
  const scrollRoot = { current: null };
  const props: Props = {
    open: true,
    profile: 'default',
    source: 'local',
    currentSessionId: null,
    inChat: true,
    loadingSessionIds: new Set(),
    marks: new Map(),
    resumingSessionId: null,
    onSelect: () => {},
    scrollRoot,
  };
  // Each observer that is made replaces this, so a call always goes to the newest one.
  let reachEnd = () => {};
  // An empty async `act` lets answers that are already resolved, and the redraws they cause, go
  // through.
  const settle = () => act(async () => {});
  // Counts with a query that gives an empty array when nothing matches, so zero rows can be
  // expected too.
  const shown = () => screen.queryAllByText(/^s\d+$/).length;

  beforeEach(() => {
    setLocale('en');
    class Observer {
      constructor(notice: (entries: { isIntersecting: boolean }[]) => void) {
        reachEnd = () => notice([{ isIntersecting: true }]);
      }
      /**
       * Reports nothing by itself, unlike a real observer, so further pages load only when a test
       * calls `reachEnd`.
       */
      observe() {}
      disconnect() {}
    }
    vi.stubGlobal('IntersectionObserver', Observer);
  });

  test('pages follow as the end is reached, without a row twice', async () => {
    stubApi({ listCachedSessions: cached, syncSessionCache: () => all });
    render(<RecentSessions {...props} />);
    await settle();
    expect(shown()).toBe(30);
    // The second page starts at offset 30, which now holds s29 again. Of its 30 rows, s29 to s58,
    // one is already shown: 30 + 29 = 59.
    all.unshift(row('s99', 2000) as CachedSession); // one row moves on to the next page
    await act(async () => reachEnd());
    expect(shown()).toBe(59);
    // The array is shared, and later tests count on s0 being first.
    all.shift();
  });

  test('a remote engine that tells its latest rows only doesn’t cut a longer list', async () => {
    // The refresh tells 50 rows, while paging through the cache gives 30, 60 and then 75.
    stubApi({ listCachedSessions: cached, syncSessionCache: () => all.slice(0, 50) });
    render(<RecentSessions {...props} source="remote" />);
    await settle();
    await act(async () => reachEnd());
    await act(async () => reachEnd());
    expect(shown()).toBe(75);
    // Asks for one more refresh, whose 50 rows must leave the 75 standing.
    await act(async () => void raise('ostrel-session-context-folder-changed', { sessionId: 'a' }));
    expect(shown()).toBe(75);
  });

  test('an answer for another profile changes nothing', async () => {
    // Held open by hand, so the answer for 'default' arrives only after the list has moved on to
    // 'research'.
    const late = Promise.withResolvers<CachedSession[]>();
    stubApi({
      listCachedSessions: (_: number, __: number, profile: string) => (profile === 'default' ? late.promise : []),
      syncSessionCache: () => [],
    });
    const { rerender } = render(<RecentSessions key="default" {...props} />);
    // The changed key makes React drop the first list and mount a new one with state of its own.
    rerender(<RecentSessions key="research" {...props} profile="research" />);
    await settle();
    late.resolve(all);
    await settle();
    expect(shown()).toBe(0);
    expect(screen.getByText('No chats yet')).toBeDefined();
  });

  test('a new conversation is looked for while it answers', async () => {
    let stored: CachedSession[] = [];
    stubApi({ listCachedSessions: () => [], syncSessionCache: () => stored });
    render(<RecentSessions {...props} loadingSessionIds={new Set(['s0'])} />);
    await screen.findByText('No chats yet');
    // Nothing is raised or clicked from here on, so the row can appear only if the list reads
    // again by itself while s0 is loading.
    stored = all.slice(0, 1);
    await screen.findByText('s0');
  });

  test('a pinned conversation is shown however old it is, and its pin follows a compression', async () => {
    localStorage.setItem('ostrel.sidebar.pinnedSessions', '["compressed"]');
    // Answers for the old id with s70, which lies beyond the first page of 30 and so can only come
    // in through the pin.
    const followSessions = ([askedId]: string[]) => [{ askedId, session: all[70] }];
    stubApi({ listCachedSessions: cached, syncSessionCache: () => all, followSessions, dataRootTag: 'legacy' });
    render(<RecentSessions {...props} />);
    expect((await screen.findByText('s70')).closest('section')?.textContent).toContain('Pinned');
    expect(localStorage.getItem('ostrel.sidebar.pinnedSessions')).toBe('["s70"]');
    // Otherwise the pin would still be there for the tests that follow.
    localStorage.clear();
  });

  test('a list that can’t be read doesn’t look empty, and can be read again', async () => {
    let broken = true;
    // Serves both calls, so neither the cache nor the refresh can cover for the other's failure.
    const read = async () => {
      if (broken) throw new Error('history-unreadable');
      return all;
    };
    stubApi({ listCachedSessions: read, syncSessionCache: read });
    render(<RecentSessions {...props} />);
    await settle();
    expect(screen.queryByText('No chats yet')).toBeNull();
    broken = false;
    await act(async () => screen.getByText('Retry').click());
    expect(shown()).toBe(30);
  });

  test('what couldn’t be read is soon read again by itself: a first list, and a refresh', async () => {
    // Has to come before the render, so that the waits set by the list run on the fake clock. The
    // real one is restored even if an expectation fails.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    // While undefined, the refresh fails and the cache answers with an empty list; that must show
    // as an alert, not as having no chats.
    let stored: CachedSession[] | undefined;
    const syncSessionCache = async () => {
      if (!stored) throw new Error('history-unreadable');
      return stored;
    };
    stubApi({ listCachedSessions: () => [], syncSessionCache });
    render(<RecentSessions {...props} />);
    // The async form also lets promises settle between timers, which the repeated reads need.
    const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
    await pass(2000);
    expect(screen.getByRole('alert')).toBeDefined();
    stored = all.slice(0, 1);
    await pass(3000);
    expect(shown()).toBe(1);

    const change = () => act(async () => void raise('ostrel-session-context-folder-changed', { sessionId: 'a' }));
    // A refresh that fails after rows were shown keeps them on screen; one second later the
    // repeated read brings the second row.
    stored = undefined;
    await change();
    expect(shown()).toBe(1);
    stored = all.slice(0, 2);
    await pass(1000);
    expect(shown()).toBe(2);
  });

  test.each([
    ['Failed to load background sidecar ownership', 'move desktop-session-overlays.db'],
    ['history-ruined', 'move state.db'],
  ])('the file that is damaged is named, with the way out: %s', async (failure, way) => {
    // Makes a new rejection at each call, so none exists before something is there to handle it.
    const read = () => Promise.reject(new Error(failure));
    stubApi({ listCachedSessions: read, syncSessionCache: read });
    render(<RecentSessions {...props} />);
    await settle();
    expect(screen.getByRole('alert').textContent).toContain(way);
  });

  test('one stop in the Tab order; arrows reach every row, and what is folded stays folded', async () => {
    stubApi({ listCachedSessions: cached, syncSessionCache: () => all });
    render(<RecentSessions {...props} currentSessionId="s4" />);
    await settle();
    const stops = screen.getAllByRole('button').filter((button) => button.tabIndex === 0);
    // Only the heading, the first row and the current row take Tab; the other rows are left to the
    // arrow keys.
    expect(stops.map((button) => button.textContent?.slice(0, 5))).toEqual(['Chats', 's0', 's4']);
    const heading = screen.getByRole('button', { name: 'Chats' });
    heading.focus();
    fireEvent.keyDown(heading, { key: 'ArrowDown' });
    // Sent from the element that now has focus, s0, so the walk goes on to s1 rather than starting
    // from the heading again.
    fireEvent.keyDown(document.activeElement ?? heading, { key: 'ArrowDown' });
    expect(document.activeElement?.textContent).toContain('s1');
    // Folding takes the rows out of the document and stores 'false', the one value that is read
    // back as closed.
    fireEvent.click(heading);
    expect(shown()).toBe(0);
    expect(localStorage.getItem('ostrel.sidebar.chatsOpen')).toBe('false');
  });
});
