/*
 * Drives the deletion channels for an engine at an address against a fake target, from preview
 * through token to commit, and checks what each outcome leaves behind. The history functions
 * beneath are the real ones, so folder reservations and locally kept words are checked too. Each
 * test gets its own target and handlers from `setUp`; some then change the target between preview
 * and removal.
 */
import { randomUUID } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { createEngineStore } from '../history/engine-store.fixture.ts';
import {
  applySessionLocalOverlays,
  closeDbConnection,
  lockSessionContextFolders,
  settleHistory,
} from '../history/index.ts';
import { openHistoryPage } from '../history/page.fixture.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createRemoteDeletion } from './deletion.ts';
import { RemoteError } from './failure.ts';

const home = useTestHome();

function setUp() {
  // The handlers get this same object on each call, so a test can swap its members later. The
  // fresh key keeps a reservation that outlives one test out of another's scope.
  const target = {
    scope: { key: randomUUID(), profile: 'default' },
    current: vi.fn(() => true),
    // Whichever id is selected, the conversation has two segments. Removing 'new' thus deletes
    // both, yet counts as 1, since the count is of distinct `selected_id` values.
    preview: async ([id = '']: string[]) => ({
      rows: ['old', 'new'].map((segment_id) => ({ selected_id: id, segment_id })),
    }),
    commit: vi.fn(async () => {}),
    folders: vi.fn(() => new Map<string, string[]>()),
    deleted: vi.fn(),
  };
  const handlers = createRemoteDeletion('http', () => target);
  const preview = async (id = 'new') => (await handlers['preview-session-deletion']([id], 'default')).token;
  const remove = (token?: string) => handlers['delete-sessions'](['new'], 'default', token);
  return { target, preview, remove };
}

test('a preview is needed, and good for one deletion', async () => {
  const { target, preview, remove } = setUp();
  await expect(remove()).rejects.toThrow('scope-changed');
  const token = await preview();
  expect(await remove(token)).toEqual({ requested: 1, deleted: 1 });
  await expect(remove(token)).rejects.toThrow('scope-changed');
  expect(target.deleted.mock.calls).toEqual([[['old', 'new']]]);
});

test.each([
  ['in the store of the engine here', true],
  ['where there is none', false],
])('what was typed here goes along, %s', async (_, hasStore) => {
  if (hasStore) createEngineStore(home.path('.')).close();
  const page = openHistoryPage({ connection: { mode: 'remote' } });
  const prompt = 'Long prompt';
  for (const id of ['old', 'other'])
    await page['record-typed-words'](id, { prompt, typed: `/quetzal ${id}` }, 'default');
  const { preview, remove } = setUp();
  await remove(await preview());
  // The deletion returns without awaiting the local forgetting, so the overlays can only be judged
  // after this.
  await settleHistory();
  const item = { kind: 'user', id: 1, timestamp: 1, content: prompt } as const;
  const shown = (id: string) => applySessionLocalOverlays(id, [item], 'default');
  expect([shown('old'), shown('other')]).toEqual([[item], [{ ...item, typed: '/quetzal other' }]]);
  closeDbConnection();
});

test('a conversation that a backup has brought to both machines stays whole here', async () => {
  const store = createEngineStore(home.path('.'));
  // The local store holds 'old' as well, unlike in the test above, so its overlays must survive
  // the far deletion.
  store.message(store.session('old'), 'user', 'Long prompt');
  store.close();
  const page = openHistoryPage();
  await page['record-typed-words']('old', { prompt: 'Long prompt', typed: '/short' });
  const ask = (taskId: string) =>
    page['record-session-background-exchange']('old', { taskId, question: 'Why?', answer: taskId, afterMessageId: 0 });
  await ask('before');
  const { preview, remove } = setUp();
  await remove(await preview());
  await settleHistory();
  await ask('after');
  expect(await page['get-session-messages']('old')).toMatchObject([
    { content: '💭 Why?' },
    { content: '[bg before] before' },
    { content: '💭 Why?' },
    { content: '[bg after] after' },
    { typed: '/short' },
  ]);
  closeDbConnection();
});

test('without a line the user hears of the line', async () => {
  const { target, preview } = setUp();
  const cause = new RemoteError('unreachable', { host: 'garden.invalid', reason: 'ECONNRESET' });
  // Only a `RemoteError` in `cause` with the code "unreachable" or "timeout" is turned into the
  // host message; other errors pass as they are.
  target.preview = async () => Promise.reject(new Error('session-deletion-ownership-unavailable', { cause }));
  await expect(preview()).rejects.toThrow('session-deletion-host-unreachable');
});

test('nothing is sent after a folder was bound, or the connection changed', async () => {
  const { target, preview, remove } = setUp();
  // Both tokens are fetched while `current()` is still true, since a preview is refused
  // afterwards.
  const [first, second] = [await preview(), await preview()];
  // Both previews saw no folders. The next reading is the one just before the commit, where 'old'
  // has one and no longer matches what was shown.
  target.folders.mockReturnValueOnce(new Map([['old', ['/garden']]]));
  await expect(remove(first)).rejects.toThrow('scope-changed');
  target.current.mockReturnValue(false);
  await expect(remove(second)).rejects.toThrow('scope-changed');
  expect(target.commit).not.toHaveBeenCalled();
});

test('a refusal may be tried again; an unknown outcome holds the whole conversation', async () => {
  const { target, preview, remove } = setUp();
  const earlier = await preview();
  // The first code releases the reservation, so the second round can preview and lock again. The
  // second code keeps it and marks both segments as doubtful.
  for (const code of ['session-deletion-not-written', 'session-deletion-result-unknown']) {
    target.commit.mockRejectedValueOnce(new Error(code));
    await expect(remove(await preview())).rejects.toThrow(code);
  }
  await expect(remove(earlier)).rejects.toThrow('result-unknown');
  // Doubt is kept per segment, so 'old' is refused although 'new' was the id selected.
  await expect(preview('old')).rejects.toThrow('result-unknown');
  expect(() => lockSessionContextFolders(target.scope, ['old'], 'http')).toThrow('in-progress');
  // One call for each round of the loop: the earlier token was stopped before its commit.
  expect(target.commit).toHaveBeenCalledTimes(2);
});
