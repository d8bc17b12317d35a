import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from '../../store.ts';
import { createTranscript } from '../transport/index.ts';
import { createDrawing } from './drawing.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a prompt leaves before its message is drawn, which waits for no longer than a frame', async () => {
  const drawing = createDrawing();
  const state = drawing.of(createStore(0));
  const order: string[] = [];
  const off = state.subscribe(() => order.push(`drawn ${state.get()}`));

  const leave = Promise.withResolvers<void>();
  drawing.waitFor(leave.promise);
  void leave.promise.then(async () => {
    await null;
    order.push('sent');
  });
  state.set(1);
  leave.resolve();
  await vi.advanceTimersByTimeAsync(1);
  expect(order.splice(0)).toEqual(['sent', 'drawn 1']);

  drawing.waitFor(new Promise(() => {}));
  state.set(2);
  await vi.advanceTimersByTimeAsync(17);
  expect(order.splice(0)).toEqual(['drawn 2']);

  drawing.waitFor(new Promise(() => {}));
  state.set(3);
  off();
  await vi.advanceTimersByTimeAsync(17);
  expect(order).toEqual([]);
});

test('text that streams out of sight is drawn four times a second, and at once when it is shown', () => {
  const drawing = createDrawing();
  const transcript = createTranscript([], drawing.nextFrame);
  const drawn = vi.fn();
  transcript.subscribe(drawn);
  const stream = () => transcript.stream((rows) => [...rows, { id: `${rows.length}`, role: 'agent', content: '' }]);

  drawing.setInSight(false);
  for (let ms = 0; ms < 1000; ms += 10) {
    stream();
    vi.advanceTimersByTime(10);
  }
  expect(drawn.mock.calls.length).toBeLessThanOrEqual(4);
  const before = drawn.mock.calls.length;
  stream();
  drawing.setInSight(true);
  expect(drawn).toHaveBeenCalledTimes(before + 1);
  stream();
  vi.advanceTimersByTime(17);
  expect(drawn).toHaveBeenCalledTimes(before + 2);
});

test('what takes long to draw is drawn less often, and the rest of the time is the user’s', async () => {
  const { nextFrame } = createDrawing();
  const begun = performance.now();
  let drawn = 0;
  const draw = () => {
    drawn += 1;
    vi.advanceTimersByTime(50); // So long the page is busy.
  };
  while (performance.now() - begun < 2000) {
    const before = drawn;
    nextFrame(draw);
    while (drawn === before) await vi.advanceTimersByTimeAsync(5);
    await null;
  }
  expect(drawn).toBeGreaterThan(5);
  expect(drawn * 50).toBeLessThan(2000 / 3);
});
