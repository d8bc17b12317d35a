/*
 * Checks which columns a task may move to, and how the board's state behaves when answers come
 * late, get lost or contradict what was chosen. Each state test builds a fresh state on a mocked
 * engine, then overrides single answers to bring about its case. Promises resolved by hand fix the
 * order of events, so the tests of overlapping calls need no timers.
 */
import { expect, test, vi } from 'vitest';
import { t } from '../i18n/index.ts';
import { createBoardState, HQ_BOARD_SLUG } from './board-state.ts';
import { makingOnce } from './making-once.ts';
import { columnBeside, targetsOf } from './moves.ts';

// The last value is the neighbour one step onward. A target need not be a neighbour: 'done' may
// still go to 'archived', yet has nothing beside it.
test.each([
  ['triage', 'ready done archived', 'ready'],
  ['ready', 'scheduled blocked done archived', 'blocked'],
  ['running', 'ready blocked done archived', 'blocked'],
  ['done', 'archived', undefined],
])('a task in %s moves to %s', (from, targets, next) => {
  expect([targetsOf(from).join(' '), columnBeside(from, 1)]).toEqual([targets, next]);
});

/**
 * Storage is cleared because a new state starts with the board remembered there, which an earlier
 * test may have written. By default there is no office, so the engine's board 'a' is opened.
 */
function engine(hq: object = { success: false }) {
  localStorage.clear();
  const answer = (data: unknown) => vi.fn(async () => ({ success: true, data }));
  const api = {
    kanbanListBoards: answer([{ slug: 'a' }]),
    kanbanCurrentBoard: answer({ slug: 'a' }),
    kanbanSwitchBoard: answer(undefined),
    kanbanListTasks: answer([{ id: 'new' }]),
    kanbanListKavrinHqTasks: async () => hq,
  };
  // Must come before `createBoardState`, which takes hold of this object once. Tests can still add
  // or replace methods later, because the state looks them up on the same object at each call.
  Object.assign(window, { ostrelAPI: api });
  return { api, board: createBoardState('default') };
}

test('one read at a time, and what an outdated one found is never shown', async () => {
  const { api, board } = engine();
  const late = Promise.withResolvers<{ success: boolean; data: unknown }>();
  api.kanbanListTasks.mockReturnValueOnce(late.promise);
  const shown: unknown[] = [];
  board.store.subscribe(() => shown.push(board.store.get().tasks));
  // The first call starts a read at revision 1, and the other two raise it to 3. When the held
  // answer arrives, 1 is no longer current, so 'old' is dropped and one more read finds 'new': two
  // requests and a single change shown.
  const loads = [board.loadAll(), board.loadAll(), board.loadAll()];
  expect(api.kanbanListTasks).toHaveBeenCalledTimes(1);
  late.resolve({ success: true, data: [{ id: 'old' }] });
  await Promise.all(loads);
  expect(shown).toEqual([[{ id: 'new' }]]);
  expect(api.kanbanListTasks).toHaveBeenCalledTimes(2);
});

test('a look at an open board asks for its tasks alone, until others come', async () => {
  const { api, board } = engine();
  await board.refresh(true);
  // Both looks find the same single id, so the list of boards isn't asked for again. The unknown
  // id 'another' below then sets off a full read, the second one.
  for (const _ of [1, 2]) await board.refresh(false);
  expect(api.kanbanListBoards).toHaveBeenCalledTimes(1);
  api.kanbanListTasks.mockResolvedValue({ success: true, data: [{ id: 'another' }] });
  await board.refresh(false);
  expect(api.kanbanListBoards).toHaveBeenCalledTimes(2);
  expect(board.store.get().tasks).toEqual([{ id: 'another' }]);
});

test('a board whose name is taken, also by an archived one, is refused in our words; another refusal stays the engine’s', async () => {
  const { api, board } = engine();
  Object.assign(api, { kanbanCreateBoard: async () => ({ success: false, error: 'No.' }) });
  // Only a request that includes archived boards finds 'old', which is how `createBoard` tells a
  // taken name from another refusal.
  api.kanbanListBoards.mockImplementation(async (archived?: boolean) => ({
    success: true,
    data: archived ? [{ slug: 'a' }, { slug: 'old' }] : [{ slug: 'a' }],
  }));
  expect(await board.createBoard('old', '')).toMatch('“old”');
  expect(await board.createBoard('new', '')).toBe('No.');
});

test('the companion’s board is the first choice where it exists; later the engine corrects the choice', async () => {
  const { board } = engine({ success: true, data: [{ id: 'hq' }], source: '~/tasks.json' });
  await board.loadAll();
  expect(board.store.get()).toMatchObject({ activeBoardSlug: HQ_BOARD_SLUG, tasks: [{ id: 'hq' }] });
  // The switch succeeds and 'b' is remembered, but the read that follows hears from the engine
  // that 'a' is current, and that holds.
  await board.chooseBoard('b');
  expect(board.store.get()).toMatchObject({ activeBoardSlug: 'a', tasks: [{ id: 'new' }] });
});

test('of boards chosen in quick succession the last one holds, also in the engine', async () => {
  const { api, board } = engine();
  await board.loadAll();
  const late = Promise.withResolvers<{ success: boolean; data: unknown }>();
  api.kanbanSwitchBoard.mockReturnValueOnce(late.promise);
  const first = board.chooseBoard('b');
  // Lets the switch to 'b' reach the engine while it is still the newest choice. 'c' and 'd' then
  // wait behind it, and by the time 'c' has its turn 'd' is newer, so 'c' is never sent.
  await Promise.resolve();
  const others = ['c', 'd'].map(board.chooseBoard);
  late.resolve({ success: true, data: undefined });
  await Promise.all([first, ...others]);
  expect(api.kanbanSwitchBoard.mock.calls).toEqual([
    ['b', 'default'],
    ['d', 'default'],
  ]);
});

/**
 * A failure that leaves open whether the engine carried out the request, unlike a plain refusal.
 */
const lost = { success: false, errorCode: 'unreachable', error: 'No line.' } as const;

test('a task whose answer was lost is looked for before another one is made, and one that was changed since replaces it', async () => {
  const { api, board } = engine();
  await board.loadAll();
  // This task already bears the title that is about to be made, and must not be mistaken for the
  // new one.
  const tasks = [{ id: 'new', title: 'Tidy' }];
  const kanbanCreateTask = vi.fn(async (input: { title: string }) => {
    tasks.push({ id: `made-${tasks.length}`, title: input.title });
    return lost;
  });
  const kanbanArchiveTask = vi.fn(async () => ({ success: true }));
  Object.assign(api, { kanbanCreateTask, kanbanArchiveTask });
  // The first look for the lost task fails too, hence the doubt. The second try finds 'made-1'
  // without creating anything. The changed title then makes 'made-2' and archives 'made-1', so
  // there are two creations for three calls.
  api.kanbanListTasks
    .mockResolvedValueOnce(lost as never)
    .mockImplementation(async () => ({ success: true, data: tasks }));
  const make = makingOnce(board);
  expect(await make({ title: 'Tidy' })).toEqual({ success: false, error: t('schedules.inDoubt') });
  expect(await make({ title: 'Tidy' })).toMatchObject({ success: true, data: { id: 'made-1' } });
  expect(await make({ title: 'Tidy up' })).toMatchObject({ success: true, data: { id: 'made-2' } });
  expect([kanbanCreateTask.mock.calls.length, kanbanArchiveTask.mock.calls]).toEqual([2, [['made-1', 'default']]]);
});

test.each([
  ['was carried out', [{ id: 'new', status: 'running' }], undefined],
  ['was not', [{ id: 'new' }], 'No line.'],
])('of an action whose answer was lost the board tells that it %s', async (_, data, actionError) => {
  const { api, board } = engine();
  await board.loadAll();
  // `act` compares the tasks before and after: a new status shows that something happened and no
  // error is told, while an unchanged list brings up 'No line.'.
  api.kanbanListTasks.mockResolvedValue({ success: true, data });
  await board.act('dispatch', async () => lost, 'kanban.errDispatch');
  expect(board.store.get().actionError).toBe(actionError);
});

test('a host without an office opens the engine’s board', async () => {
  // The request succeeds but names no `source`, and that alone means there is no office.
  const { board } = engine({ success: true, data: [] });
  await board.loadAll();
  expect(board.store.get()).toMatchObject({ activeBoardSlug: 'a', hqAvailable: false, tasks: [{ id: 'new' }] });
});
