/*
 * Checks how calls on the page's API turn into channel requests, and how a voice call over a port
 * ends. `bridge` builds the API on a fake page that records each request, so the table can compare
 * channel and arguments exactly. `outputCall` opens a voice call on a fake port, and the tests
 * then play the other end by calling the handlers that were set on it.
 */
import { expect, test, vi } from 'vitest';
import type { Page } from '../../platform/page/types.ts';
import type { Port } from '../../platform/types.ts';
import { createOstrelApi } from './ostrel-api.ts';
import { openOutputCall } from './voice-api.ts';

/**
 * `path` is what the fake page answers when asked for any file's path; the empty default stands
 * for a file that has none.
 */
function bridge(path = '') {
  const calls: unknown[][] = [];
  const page: Page = {
    args: {},
    platform: 'linux',
    // Records the channel and its arguments as one array. `void` drops the new length that `push`
    // returns, so every request resolves with undefined.
    call: async (...request) => void calls.push(request),
    send: vi.fn(),
    on: vi.fn(),
    openPort: vi.fn(),
    pathOf: async () => path,
  };
  // The page may call with anything, and may leave arguments out.
  const api = createOstrelApi(page) as unknown as Record<string, (...values: unknown[]) => unknown>;
  return { api, calls };
}

/**
 * `absent` makes an explicit undefined readable in the table; `file` can be an empty object
 * because the fake `pathOf` never looks at it.
 */
const [absent, file] = [undefined, {}];

// Each row holds a method, what the page passes and the one request expected. The length counts
// too: `deleteSession` keeps one trailing undefined but not a second. `setModelConfig` passes on
// its sixth value when it is true but drops a 1, and `watchDirectory` fills in an empty list for a
// missing value but leaves null.
test.each([
  ['verifyInstall', [], ['verify-install']],
  ['verifyInstall', [false], ['verify-install', false]],
  ['setModelConfig', ['p', 'm'], ['set-model-config', 'p', 'm', absent, absent, absent]],
  ['setModelConfig', [1, 2, 3, 4, 5, 1], ['set-model-config', 1, 2, 3, 4, 5]],
  ['setModelConfig', [1, 2, 3, 4, 5, true], ['set-model-config', 1, 2, 3, 4, 5, true]],
  ['addModel', [1, 2, 3, 4, 5, 6], ['add-model', 1, 2, 3, 4, 5, 6]],
  ['addModel', [1, 2, 3, 4, 5, 6, absent, false], ['add-model', 1, 2, 3, 4, 5, 6, absent, false]],
  ['updateModel', ['id', {}, null], ['update-model', 'id', {}, null]],
  ['removeModel', ['id', null], ['remove-model', 'id', null]],
  ['deleteSessions', [['a'], 'work'], ['delete-sessions', ['a'], 'work']],
  [
    'deleteSessions',
    [['a'], absent, absent, 'of a later one'],
    ['delete-sessions', ['a'], absent, absent, 'of a later one'],
  ],
  ['deleteSession', ['a', absent, absent], ['delete-session', 'a', absent]],
  ['listCachedSessions', [50], ['list-cached-sessions', 50, absent, absent]],
  ['searchSessions', ['x', 5, absent, 'all'], ['search-sessions', 'x', 5, absent, 'all']],
  ['syncSessionCache', ['work'], ['sync-session-cache', 'work']],
  ['listModels', [absent], ['list-models']],
  ['watchDirectory', ['/a'], ['watch-directory', '/a', []]],
  ['watchDirectory', ['/a', null], ['watch-directory', '/a', null]],
  ['abortChat', ['run', 'turn'], ['abort-chat', 'run']],
  ['stopChatForTabClose', ['run', 'turn'], ['abort-chat', 'run', 'turn']],
  ['respondClarify', ['id', ''], ['clarify-respond', { requestId: 'id', answer: '' }]],
  ['orgAcceptInvitation', ['id'], ['org:accept-invitation', 'id']],
  ['getOstrelHome', [], ['get-quorvel-home']],
])('%s(%j) asks for %j', async (method, given, request) => {
  const { api, calls } = bridge();
  // A method that doesn't exist is skipped here, and the test then fails below because nothing was
  // recorded.
  await api[method]?.(...given);
  expect(calls).toStrictEqual([request]);
});

test('a pasted file has no path to inspect, a dropped one has', async () => {
  const pasted = bridge();
  expect(await pasted.api.inspectAttachmentFile?.(file)).toBeNull();
  expect(pasted.calls).toEqual([]);
  const dropped = bridge('/a');
  // The fake request resolves with undefined, so the path in this answer can only come from the
  // method itself.
  expect(await dropped.api.inspectAttachmentFile?.(file)).toMatchObject({ path: '/a' });
  expect(dropped.calls).toEqual([['inspect-attachment-path', '/a']]);
});

/**
 * Opens a voice call with mocks for its callbacks. `finish` is the function that `openOutputCall`
 * returns for ending the call from the page's side.
 */
function outputCall() {
  const port: Port = { post: vi.fn(), close: vi.fn() };
  const [onReply, onAudio, onStopped] = [vi.fn(), vi.fn(), vi.fn()];
  const page = { openPort: () => port } as unknown as Page;
  const account = { profile: 'default', provider: 'openai', model: 'gpt' };
  const setup = { voice: 'marin', guardNoise: true, speed: 1, history: [] } as const;
  const finish = openOutputCall(page, 'offer', account, setup, onReply, onAudio, undefined, onStopped);
  return { port, onReply, onAudio, onStopped, finish };
}

test('a voice call is answered once, and hears nothing after its end', () => {
  const call = outputCall();
  call.port.onMessage?.({ reply: 'yes' });
  call.port.onMessage?.({ reply: 'again' });
  call.port.onMessage?.({ stopped: 'busy' });
  // The second reply is dropped, yet a stop that comes after the answer is still reported.
  expect(call.onReply.mock.calls).toEqual([['yes']]);
  expect(call.onStopped.mock.calls).toEqual([['busy']]);

  call.finish();
  call.finish();
  call.port.onMessage?.({ audio: 1 });
  call.port.onClose?.();
  // Ending twice posts only one message. The audio and the closing that follow reach no callback,
  // so `onStopped` keeps its single call from "busy".
  expect(call.port.post).toHaveBeenCalledOnce();
  expect(call.onAudio).not.toHaveBeenCalled();
  expect(call.onStopped).toHaveBeenCalledOnce();
});

test('a voice call that breaks off before its answer is answered with the reason', () => {
  const call = outputCall();
  // The port closes before any reply, so both callbacks have to fire: one settles the open offer
  // with an error, the other reports the end.
  call.port.onClose?.();
  expect(call.onReply.mock.calls).toEqual([[{ error: 'closedEarly' }]]);
  expect(call.onStopped.mock.calls).toEqual([['port-closed']]);
});
