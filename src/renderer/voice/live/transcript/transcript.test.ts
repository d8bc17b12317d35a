/*
 * Checks the path of a call's words from transcript events to stored chat rows. Scraps of both
 * sides go into a live transcript, which must yield rows in spoken order and cut a reply back to
 * what was heard. The output clock is tested with synthetic waves, and the keeper with a fake chat
 * and writer whose first write fails. The last tests take plain rows and check how they merge into
 * the chat, survive a refresh from the store and become the context of a new call.
 */
import { expect, test, vi } from 'vitest';
import { toPcm } from '../../../../shared/voice/wav.ts';
import { reconcileAfterDbRefresh } from '../../../chat/rows/index.ts';
import type { BubbleMessage, ChatMessage } from '../../../conversation/index.ts';
import type { ChatView, VoiceHistoryWriter } from '../../host.ts';
import { mergeVoiceRows } from '../../merge-rows.ts';
import { realtimeContext } from '../context.ts';
import type { CallEvent } from '../peer/protocol.ts';
import { createTranscriptKeeper } from './keeper.ts';
import { createLiveTranscript } from './live-transcript.ts';
import { createLiveOutputClock } from './output-clock.ts';

/**
 * Builds scraps for one side of the call, each 500 ms long unless more says otherwise; more also
 * adds ids or overrides fields.
 */
const scrap =
  (side: string) =>
  (delta: string, start_ms: number, more = {}): CallEvent => ({
    type: `session.${side}_transcript.delta`,
    delta,
    start_ms,
    end_ms: start_ms + 500,
    ...more,
  });
const [user, agent] = [scrap('input'), scrap('output')];
const cleared = (more = {}): CallEvent => ({ type: 'output_audio_buffer.cleared', ...more });
const row = (id: string, more = {}): BubbleMessage => ({ id, role: 'user', content: id, ...more });

// Each case gives the events in order of arrival and the rows expected at the end; a dash marks an
// interrupted one. Pauses count differently for the two sides: the user's silence from 1000 to
// 2400 splits a row, while the agent's from 1100 to 5000 doesn't. In the reply cut at 700, b would
// have run from 500 to 1000 and is dropped whole, and c, which arrives after the cut, adds
// nothing.
test.each<[string, CallEvent[], string[]]>([
  ['scraps out of order', [user('b', 500), user('a', 0), user('c', 2400)], ['ab', 'c']],
  ['a repeated event', [user('a', 0, { event_id: '1' }), user('a', 0, { event_id: '1' })], ['a']],
  ['a reply that pauses', [user('q', 0), agent('a', 600), agent('b', 5000)], ['q', 'ab']],
  ['a word between two of the user’s', [user('a', 0), agent('hm', 500), user('b', 1000)], ['a', 'hm', 'b']],
  [
    'a question within a reply',
    [user('q', 0), agent('a', 600), user('r', 1100), agent('b', 1200)],
    ['q', 'a', 'r', 'b'],
  ],
  ['a late question mark', [user('q', 0), agent('a', 2000), user('?', 2200), agent('b', 2500)], ['q', 'ab', '?']],
  ['two responses', [agent('a', 0, { response_id: '1' }), agent('b', 500, { response_id: '2' })], ['a', 'b']],
  ['a reply cut at a time', [agent('a', 0), agent('b', 500), cleared({ audio_end_ms: 700 }), agent('c', 1000)], ['a—']],
  ['a reply cut at no known time', [agent('a', 0), agent('b', 500), cleared()], ['ab—']],
  ['a response cut before its words', [cleared({ response_id: '1' }), agent('a', 0, { response_id: '1' })], []],
])('the rows of %s', (_, events, expected) => {
  const transcript = createLiveTranscript();
  for (const event of events) transcript.accept(event);
  expect(transcript.finish().map(({ content, interrupted }) => content + (interrupted ? '—' : ''))).toEqual(expected);
});

// The word b lies from 1100 to 1600 but was played only up to 1200, so the cut leaves a alone.
// Clearing returns no rows at first, because the user's q before it is still open; advancing the
// time closes both together.
test('a reply is cut back to what was played, and waits for the row before it to close', () => {
  const transcript = createLiveTranscript();
  for (const event of [user('q', 0), agent('a', 600), agent('b', 1100)]) transcript.accept(event);
  transcript.played(1100, 1200);
  expect(transcript.accept(cleared())).toEqual([]);
  const closed = transcript.advance(4501);
  expect(closed.map(({ content }) => content)).toEqual(['q', 'a']);
  // Identity matters here, not just equal content: with nothing new the same list comes back, so a
  // caller can compare by reference.
  expect(transcript.advance(9000)).toBe(closed);
});

test('the clock finds a sound across frames and rates, but neither silence nor a held tone', () => {
  // The pitch rises all the time, so a stretch of the sweep fits one place only. The 200 Hz tone
  // repeats every 5 ms and therefore fits in many places further apart than the clock tolerates.
  const sweep = (seconds: number) => Math.sin(2 * Math.PI * (100 + 300 * seconds) * seconds) / 2;
  const tone = (seconds: number) => Math.sin(2 * Math.PI * 200 * seconds) / 2;
  const sound = (wave: typeof tone, from: number, ms: number, rate: number) =>
    Float32Array.from({ length: (ms * rate) / 1000 }, (_, at) => wave(from / 1000 + at / rate));
  const clock = createLiveOutputClock();
  const add = (wave: typeof tone, start: number) =>
    clock.add({
      start,
      end: start + 400,
      pcm: new Uint8Array(toPcm(sound(wave, start, 400, 24_000)).buffer).toBase64(),
    });
  add(sweep, 0);
  add(sweep, 400);
  // Of the 100 ms that begin at 340 the clock compares the last 80, hence 360 to 440. That stretch
  // crosses the seam of the two frames at 400 and is sampled at another rate than they are.
  expect(clock.locate(sound(sweep, 340, 100, 44_100), 44_100)).toEqual({ from: 360, to: 440 });
  // Ending at 5400, this frame also pushes out the sweep, which ended at 800, so the tone is
  // compared with itself alone.
  add(tone, 5000);
  expect([clock.locate(sound(tone, 0, 100, 48_000), 48_000), clock.locate(new Float32Array(4096), 48_000)]).toEqual([
    undefined,
    undefined,
  ]);
  expect(clock.metrics()).toMatchObject({ count: 3, matched: 1, unmatched: 2 });
});

// The first write fails and only retry succeeds, so the states must pass from saving through retry
// to idle.
test('rows wait for the chat’s turn, and after a failure for the user; none is lost meanwhile', async () => {
  const chat = { rows: [] as ChatMessage[], busy: true };
  const writer = Object.assign(vi.fn().mockRejectedValue(new Error('lost')), {
    retry: vi.fn().mockResolvedValue(undefined),
  });
  let rows = [row('a', { localOnly: true })];
  let state = 'idle';
  const keeper = createTranscriptKeeper({
    host: () => ({
      chat: () => chat as unknown as ChatView,
      acceptVoiceTranscript(spoken, removed) {
        chat.rows = mergeVoiceRows(chat.rows, spoken, removed);
      },
    }),
    writer: writer as unknown as VoiceHistoryWriter,
    preview: () => rows,
    onState(next) {
      state = next;
    },
  });
  keeper.show(rows);
  // The chat is busy, so the state already says saving while the writer hasn't been called.
  expect([state, writer.mock.calls]).toEqual(['saving', []]);
  chat.busy = false;
  keeper.follow();
  await expect.poll(() => state).toBe('retry');
  // A second row arrives while the first is still unsaved. The retry must carry both, and the
  // plain write must not be called again.
  rows = [...rows, row('b', { localOnly: true })];
  keeper.show(rows);
  keeper.retry();
  await expect.poll(() => state).toBe('idle');
  expect([writer.mock.calls.length, writer.retry.mock.calls]).toEqual([1, [[rows]]]);
  // Both rows lose their local mark once they are stored.
  expect(chat.rows).toMatchObject([{ localOnly: false }, { localOnly: false }]);
});

// The chat already has b, so the new a goes right before it. Nothing shown follows c, so c goes to
// the end, and the typed rows keep their places.
test('a new row of a call stands before the next that is shown', () => {
  const merged = mergeVoiceRows(
    [row('typed'), row('gone'), row('b'), row('answer')],
    [row('a'), row('b'), row('c')],
    ['gone'],
  );
  expect(merged.map(({ id }) => id)).toEqual(['typed', 'a', 'b', 'answer', 'c']);
});

// The store holds the spoken word between task and answer and under other ids, while the chat
// shows it last. After the refresh there must be three rows, in the order that was shown.
test('what the store has of a call doesn’t come a second time, though it lies within a turn there', () => {
  const [task, answer, word] = [row('task'), row('answer', { role: 'agent' }), row('word', { spoken: true })];
  const shown = [task, answer, { ...word, aside: {} }];
  const stored = [task, word, answer].map((it) => ({ ...it, id: `db-${it.id}` }));
  expect(reconcileAfterDbRefresh(shown, stored)).toMatchObject(
    [task, answer, word].map(({ content }) => ({ content })),
  );
});

// Filling starts from the newest row and stops at the long one, which no longer fits; the older
// short row is left out though it would fit by itself. The failed row is skipped, and the
// interrupted reply gives only the part whose playback is confirmed.
test('a call begins with the newest rows that fit; with written ones only when asked', () => {
  const voicePlayback = ['confirmed', 'unconfirmed'].map((state, start) => ({
    start,
    end: start + 1,
    text: state,
    state,
  }));
  const rows = [
    row('short'),
    row('long', { content: 'x'.repeat(7999) }),
    row('typed'),
    row('failed', { error: 'no' }),
    row('cut', { role: 'agent', spoken: true, interrupted: true, voicePlayback }),
  ];
  expect(realtimeContext(rows, true).map(({ text }) => text)).toEqual(['typed', 'confirmed']);
  expect(realtimeContext(rows, false)).toEqual([{ role: 'assistant', text: 'confirmed' }]);
});
