/*
 * Drives the hands-free mode with a fake microphone, fake playback and fake time, and tests the
 * detector and the phrase helpers on their own. `talking()` starts a mode on a stub host and
 * returns `says` and `answers`, which play the user and the agent, along with arrays that record
 * what was sent, drafted or reported. Timers are fake, so nothing that waits moves on until a test
 * advances the clock. The monitor's callbacks lie in the shared `microphone`, which is undefined
 * whenever no monitor runs.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import type { ChatMessage } from '../../conversation/index.ts';
import { setLocale } from '../../i18n/index.ts';
import type { VoiceHost } from '../host.ts';
import { playSpeechText, stopVoicePlayback } from '../speech/playback.ts';
import { createSpeechDetector } from './detector.ts';
import { createHandsFree } from './hands-free.ts';
import type { SpeechMonitorCallbacks } from './monitor.ts';
import { isVoiceStopCommand, joinTranscript } from './phrases.ts';

/**
 * Set when the mode starts monitoring and cleared by the function that ends it, so a test can also
 * read from it whether the microphone was freed.
 */
let microphone: SpeechMonitorCallbacks | undefined;
vi.mock('./monitor.ts', () => ({
  monitorSpeechDuringPlayback(callbacks: SpeechMonitorCallbacks) {
    microphone = callbacks;
    return () => {
      microphone = undefined;
    };
  },
}));
// Playback never finishes by itself, so a reply that is being read stays in `speaking` until
// something supersedes it.
vi.mock('../speech/playback.ts', () => ({
  playSpeechText: vi.fn(() => new Promise(() => {})),
  stopVoicePlayback: vi.fn(),
  isVoicePlaybackActive: () => false,
}));

beforeEach(() => {
  setLocale('en');
  vi.useFakeTimers();
  vi.clearAllMocks();
  vi.spyOn(console, 'warn').mockImplementation(() => {}); // The recordings here are text, which can't be decoded.
});
afterEach(() => vi.useRealTimers());

async function talking() {
  stubApi({
    supportsSpeechOutput: true,
    requestMicrophoneAccess: () => true,
    // The bytes of a recording are its transcript: a blob of "one" is recognised as "one".
    transcribeAudio: (bytes: Uint8Array) => new TextDecoder().decode(bytes),
  });
  const chat = { rows: [] as ChatMessage[], busy: false, sending: false };
  const [sent, drafted, errors]: [string[], string[], string[]] = [[], [], []];
  const host = {
    account: { profile: 'default' },
    refusal: undefined as string | undefined,
    // Hands out the same object each time, so what `answers` changes on it is seen at the next
    // `follow()`.
    chat: () => chat,
    draft: { read: () => ({ text: '' }), update: ({ text }: { text: string }) => ({ status: drafted.push(text) }) },
    holdPage: () => {},
    // Leaves the chat busy, as a turn that has begun; `answers` ends it. `mode` is declared
    // further down, which works because this runs only after the start.
    async submitSpoken(text: string) {
      sent.push(text);
      chat.busy = true;
      mode.follow();
    },
  };
  const mode = createHandsFree(
    () => host as unknown as VoiceHost,
    (text) => text && errors.push(text),
  );
  await mode.start();
  return {
    mode,
    host,
    sent,
    drafted,
    errors,
    // Speaks for three seconds, hands over the recording, then stays quiet. The default of 1300 ms
    // outlasts the coalescer's default window of 1200 ms, so the text is passed on before this
    // returns; with 500 or 0 it is still being gathered.
    async says(text: string, thenQuiet = 1300) {
      microphone?.onSpeech();
      await vi.advanceTimersByTimeAsync(3000);
      microphone?.onUtterance(Promise.resolve(new Blob([text])));
      await vi.advanceTimersByTimeAsync(thenQuiet);
    },
    // Plays one turn from busy to done, calling `follow()` on both sides so that the mode sees the
    // change. With `sending` true another message is still on its way when the turn ends.
    async answers(content: string, sending = false) {
      chat.busy = true;
      mode.follow();
      chat.rows = [...chat.rows, { id: content, role: 'agent', content }];
      Object.assign(chat, { busy: false, sending });
      mode.follow();
      await vi.advanceTimersByTimeAsync(0);
    },
  };
}

const read = () => vi.mocked(playSpeechText).mock.calls.map(([text]) => text);

// The 500 ms after "one" lie within the window, and the speech that follows keeps it open, so
// "two" joins although it arrives 3500 ms after "one". "three" comes after the window has closed
// and is sent alone, which leaves the first reply superseded and unread.
test('utterances join while somebody speaks, and only the newest message’s reply is read', async () => {
  const { says, answers, sent } = await talking();
  await says('one', 500);
  await says('two');
  await says('three');
  expect(sent).toEqual(['one two', 'three']);
  await answers('to one two', true);
  await answers('to three');
  expect(read()).toEqual(['to three']);
});

test('speaking stops the reply to a typed message, and a stop phrase frees the microphone', async () => {
  const { mode, says, answers, sent } = await talking();
  await answers('to something typed');
  expect([mode.state.get(), read()]).toEqual(['speaking', ['to something typed']]);
  // A reply stops any earlier playback before it is read. Without clearing that call, the count of
  // 1 below wouldn't show that speaking itself stopped the reply.
  vi.mocked(stopVoicePlayback).mockClear();
  await says('Okay, stop.', 0);
  expect([mode.state.get(), vi.mocked(stopVoicePlayback).mock.calls.length]).toEqual(['listening', 1]);
  await vi.advanceTimersByTimeAsync(1300);
  expect([mode.state.get(), microphone, sent]).toEqual(['idle', undefined, []]);
});

test('what can’t be sent goes into the draft, and the mode listens on until the microphone is lost', async () => {
  const { mode, host, says, drafted, errors } = await talking();
  host.refusal = 'The engine is updating.';
  await says('keep this');
  expect([drafted, mode.state.get()]).toEqual([['keep this'], 'listening']);
  // A refusal leaves the mode listening, whereas a lost microphone ends it. Both errors are
  // expected, in this order.
  microphone?.onFailure();
  expect([mode.state.get(), errors]).toEqual([
    'idle',
    [expect.stringContaining('updating'), expect.stringContaining('input device')],
  ]);
});

test.each<['stop' | 'invalidate', string, string[]]>([
  ['stop', 'in the draft', ['said before']],
  ['invalidate', 'nowhere', []],
])('after a %s, what was said until then and isn’t recognised yet ends %s', async (end, _, left) => {
  const { mode, says, sent, drafted } = await talking();
  await says('said before', 0);
  expect(mode.hasHeard()).toBe(true);
  mode[end]();
  await mode.start();
  // Runs well past the window in the restarted mode, so words left over from the earlier session
  // would show up in `sent`.
  await vi.advanceTimersByTimeAsync(5000);
  expect([sent, drafted, mode.hasHeard()]).toEqual([[], left, false]);
});

test('what is said after a stop phrase, while that is recognised, is for nobody here', async () => {
  const { mode, says, sent, drafted } = await talking();
  const phrase = Promise.withResolvers<string>();
  // Only the first recognition hangs. The second utterance goes to the ordinary stub and can be
  // recognised before the stop phrase is.
  vi.spyOn(window.ostrelAPI, 'transcribeAudio').mockReturnValueOnce(phrase.promise);
  await says('Stop.');
  await says('Bob, have you heard?', 0);
  phrase.resolve('Stop.');
  await vi.advanceTimersByTimeAsync(5000);
  expect([mode.state.get(), sent, drafted]).toEqual(['idle', [], []]);
});

/** Stretches of a level, a length in milliseconds and whether the application speaks. */
test.each<[string, [number, number, boolean?][], string[]]>([
  [
    'speech in a quiet room',
    [
      [0, 500],
      [0.1, 400],
      [0, 1400],
    ],
    ['speech', 'end'],
  ],
  [
    'the same over a reply',
    [
      [0, 500],
      [0.1, 2000, true],
    ],
    [],
  ],
  [
    'a reply’s beginning',
    [
      [0, 500],
      [0.9, 480, true],
      [0, 500, true],
    ],
    [],
  ],
  [
    'a loud voice over a reply in a noisy room',
    [
      [0.3, 500],
      [0.3, 600, true],
      [0.4, 400, true],
    ],
    ['speech'],
  ],
  [
    'a knock',
    [
      [0, 500],
      [1, 100],
      [0, 4600],
    ],
    ['restart'],
  ],
  [
    'a second sentence that begins at once',
    [
      [0, 500],
      [0.5, 400],
      [0, 1300],
      [0.5, 400],
    ],
    ['speech', 'end', 'speech'],
  ],
  [
    'a voice that never ends',
    [
      [0, 500],
      [0.5, 30_400],
    ],
    ['speech', 'end'],
  ],
])('the detector hears %s', (_, stretches, expected) => {
  // A new detector for each case, as the noise floor and the clock carry over between calls. In
  // the quiet room speech begins at 500 ms; at 740 ms 13 of the last 16 samples are loud, which
  // passes the 80 percent needed. Silence from 900 ms gives the end at 2160 ms, the first sample
  // past 1250 ms of quiet. In the noisy room a floor of 0.3 times 3.5 is capped at 0.37 during
  // playback, so 0.3 stays unheard and 0.4 is speech.
  const detect = createSpeechDetector();
  const samples = stretches.flatMap(([level, ms, playing = false]) =>
    Array.from({ length: ms / 20 }, () => ({ level, playing })),
  );
  // Samples are 20 ms apart, and `flatMap` drops the undefined results, which leaves the
  // detections in order.
  expect(samples.flatMap(({ level, playing }, index) => detect(level, index * 20, playing) ?? [])).toEqual(expected);
});

test('only a whole utterance is a stop phrase', () => {
  const stops = ['Stop!', '停。', '小助手，停下', 'hey ostrel stop', "That's all."];
  // The filter keeps the order, so equality proves both that each stop phrase is recognised and
  // that the four others aren't.
  expect([...stops, 'stop the server', 'ok', '', '…'].filter(isVoiceStopCommand)).toEqual(stops);
  // Latin words get a space between them, Chinese ones none, and a blank piece adds nothing.
  expect(joinTranscript(['hello', ' ', 'world', '你好', '世界'])).toBe('hello world你好世界');
});
