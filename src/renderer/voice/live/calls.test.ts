/*
 * Tests live calls from the outside: when one may begin, what ends it, and what becomes of its
 * words. The peer is mocked, and the listeners it was started with are kept in `service`, through
 * which a test plays the part of the service. `tab` builds the chat, its host and the bridge as
 * plain objects; a test changes them and then calls `follow`, as after a change in the chat.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { setLocale } from '../../i18n/index.ts';
import type { VoiceHost } from '../host.ts';
import { createLiveCalls } from './calls.ts';
import type { LiveListeners } from './peer/live-peer.ts';
import type { LivePeerOptions } from './peer/protocol.ts';

/**
 * Undefined means that nothing was dialled, which is what the refusal cases check; it is cleared
 * before each test.
 */
let service: (LiveListeners & LivePeerOptions) | undefined;
vi.mock('./peer/live-peer.ts', () => ({
  startLivePeer(listeners: typeof service) {
    service = listeners;
    return { send() {}, close() {}, releaseInput() {} };
  },
}));

beforeEach(() => {
  setLocale('en');
  service = undefined;
});

function tab(bridge = {}, supportsTurnAmendments = true) {
  vi.stubGlobal('quorvelRealtimeVoice', {
    status: async () => 'ready',
    requestMicrophone: async () => true,
    ...bridge,
  });
  const writer = Object.assign(vi.fn().mockResolvedValue(undefined), {
    supportsTurnAmendments,
    retry: vi.fn().mockResolvedValue(undefined),
  });
  const chat = {
    rows: [{ id: 'row' }],
    sessionId: null as string | null,
    busy: false,
    lost: '',
    // Setting `lost` to the old id makes the present conversation count as its replacement.
    isInPlaceOf: (id: string) => id === chat.lost,
  };
  const host = {
    account: { profile: 'default', provider: 'openai', model: 'gpt' } as VoiceHost['account'],
    visible: true,
    chat: () => chat,
    acceptVoiceTranscript() {},
    async stopTurn() {
      chat.busy = false;
    },
    prepareVoiceHistory: async () => writer,
  };
  const errors: string[] = [];
  const calls = createLiveCalls(
    () => host as unknown as VoiceHost,
    (text) => text && errors.push(text),
  );
  const start = (inputMode: 'guard' | 'verified' = 'guard') =>
    calls.start({ includeChatText: false, voice: 'marin', speed: 1, inputMode });
  async function speak() {
    start();
    // Dialling follows several awaited checks, so the listeners aren't there right after `start`.
    await expect.poll(() => service).toBeDefined();
    service?.onContextReady();
    service?.onEvent({ type: 'session.input_transcript.delta', delta: 'Hello', start_ms: 0, end_ms: 100 });
  }
  return { calls, chat, host, writer, errors, start, speak };
}

// The rows follow the order of the checks before dialling: account, corrections, guard, the user's
// consent, microphone. Each row passes the checks before its own. Declined consent expects no
// words at all, hence the empty pattern.
test.each([
  [{ status: async () => 'missing-key' }, true, /no usable OpenAI account/],
  [{}, false, /can’t correct tasks/],
  [{}, true, /no enhanced guard/],
  [{ audioGuard: { begin: async (): Promise<null> => null } }, true, /^$/],
  [
    { audioGuard: { begin: async (): Promise<string> => 'token', end() {} }, requestMicrophone: async () => false },
    true,
    /No permission/,
  ],
])('a call that may not begin isn’t dialled (%#)', async (bridge, amends, words) => {
  const { calls, start, errors } = tab(bridge, amends);
  start('verified');
  await expect.poll(() => calls.state.get().active).toBe(false);
  expect([errors.join(), service]).toEqual([expect.stringMatching(words), undefined]);
});

test('the first prompt keeps the call; another model ends it, but keeps its words and their retry', async () => {
  const { calls, chat, host, writer, errors, speak, start } = tab();
  await speak();
  chat.sessionId = 'first';
  host.account = { ...host.account, baseUrl: 'https://api.openai.com/v1' };
  calls.follow();
  expect(calls.state.get().active).toBe(true);

  // From here storing fails, so the ended call has to keep its words and offer the retry.
  writer.mockRejectedValue(new Error('lost'));
  host.account = { ...host.account, model: 'other' };
  calls.follow();
  // A second notice of the same change must not tell the end twice; the single error below proves
  // it.
  calls.follow();
  expect(errors).toEqual([expect.stringContaining('another model')]);
  await expect.poll(calls.state.get).toMatchObject({ active: false, saveState: 'retry' });
  // With words still waiting for their retry, another start is expected to begin no call.
  start();
  expect(calls.state.get().active).toBe(false);
  calls.retrySave();
  await expect.poll(() => writer.retry.mock.calls).toMatchObject([[[{ content: 'Hello' }]]]);
});

test('a call goes on in the conversation that is made in place of a lost one, and before a quit its words are stored', async () => {
  const { calls, chat, writer, speak } = tab();
  chat.sessionId = 'first';
  calls.follow();
  await speak();
  // The new id would end the call, as in the next test, if `lost` didn't tie it to the old one.
  Object.assign(chat, { sessionId: 'second', lost: 'first', busy: true });
  calls.follow();
  expect([calls.state.get().active, calls.hasUnsaved()]).toEqual([true, true]);
  await calls.finish();
  expect([calls.state.get(), calls.hasUnsaved()]).toMatchObject([{ active: false, saveState: 'idle' }, false]);
  expect(writer.mock.calls.at(-1)).toMatchObject([[{ content: 'Hello' }]]);

  await speak();
  writer.mockRejectedValue(new Error('no engine'));
  await expect(calls.finish()).rejects.toThrow('not-saved');
});

test('nothing of a call is stored in another conversation', async () => {
  const { calls, chat, writer, speak } = tab();
  chat.sessionId = 'first';
  calls.follow();
  await speak();
  chat.sessionId = 'second';
  calls.follow();
  // The empty list asserts that the writer wasn't called at all: 'Hello' was heard, yet isn't
  // written into 'second'.
  expect([calls.state.get(), writer.mock.calls]).toMatchObject([{ active: false, saveState: 'idle' }, []]);
});

test('a call whose microphone is unplugged ends and says so, rather than running up a bill deaf', async () => {
  const track = Object.assign(new EventTarget(), { stop() {} });
  const stream = { getAudioTracks: () => [track], getTracks: () => [track] };
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => stream } });
  const { calls, errors, start } = tab();
  start();
  await vi.waitUntil(() => service);
  // The mocked peer doesn't ask for input by itself, so the test opens the microphone in its place
  // before unplugging it.
  await service?.getInput();
  track.dispatchEvent(new Event('ended'));
  expect([calls.state.get().active, errors]).toEqual([false, [expect.stringContaining('microphone')]]);
});
