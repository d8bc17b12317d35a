import { randomUUID } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { lockSessionContextFolders } from '../history/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createRemoteDeletion } from './deletion.ts';

useTestHome();

function setUp() {
  const target = {
    scope: { key: randomUUID(), profile: 'default' },
    current: vi.fn(() => true),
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

test('nothing is sent after a folder was bound, or the connection changed', async () => {
  const { target, preview, remove } = setUp();
  const [first, second] = [await preview(), await preview()];
  target.folders.mockReturnValueOnce(new Map([['old', ['/garden']]]));
  await expect(remove(first)).rejects.toThrow('scope-changed');
  target.current.mockReturnValue(false);
  await expect(remove(second)).rejects.toThrow('scope-changed');
  expect(target.commit).not.toHaveBeenCalled();
});

test('a refusal may be tried again; an unknown outcome holds the whole conversation', async () => {
  const { target, preview, remove } = setUp();
  const earlier = await preview();
  for (const code of ['session-deletion-not-written', 'session-deletion-result-unknown']) {
    target.commit.mockRejectedValueOnce(new Error(code));
    await expect(remove(await preview())).rejects.toThrow(code);
  }
  await expect(remove(earlier)).rejects.toThrow('result-unknown');
  await expect(preview('old')).rejects.toThrow('result-unknown');
  expect(() => lockSessionContextFolders(target.scope, ['old'], 'http')).toThrow('in-progress');
  expect(target.commit).toHaveBeenCalledTimes(2);
});
