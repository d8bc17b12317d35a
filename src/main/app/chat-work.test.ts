/*
 * Tests the register of running answers through its begin and end handlers, called with a fake
 * page as the caller. What the cases compare is the count and the boolean that begin resolves to.
 */
import { expect, test } from 'vitest';
import type { FromPage } from '../../bridge/index.ts';
import type { Caller } from '../../platform/types.ts';
import { createChatWork } from './chat-work.ts';

/**
 * The fake window keeps one listener for each event name, so happens can fire what the register
 * attached when the first run began.
 */
function page() {
  const listeners = new Map<string, () => void>();
  const window = { on: (event: string, listener: () => void) => listeners.set(event, listener) };
  return { caller: { window } as unknown as Caller, happens: (event: string) => listeners.get(event)?.() };
}

function chatWork() {
  // Read again at each begin, so a case can turn refusal on after the register is made.
  const state = { refused: false };
  const work = createChatWork({ refused: () => state.refused });
  const begin = work.handlers['chat-activity-begin'] as FromPage<[unknown], Promise<boolean>>;
  const end = work.handlers['chat-activity-end'] as FromPage<[unknown], void>;
  return { ...work, begin, end, state };
}

test('each answer counts once for its page, until it ends or the page is gone', async () => {
  const { begin, end, count } = chatWork();
  const [one, other] = [page(), page()];
  expect(await begin.fromPage(one.caller, 'run')).toBe(true);
  // Begin adds the run before its first await, so the count is right without waiting. Runs are a
  // set for each window: this repeat adds nothing, and the total is 2, not 3.
  void begin.fromPage(one.caller, 'run');
  void begin.fromPage(other.caller, 'run');
  expect(count()).toBe(2);
  void end.fromPage(one.caller, 'run');
  void end.fromPage(one.caller, 'never begun');
  expect(count()).toBe(1);
  other.happens('left');
  expect(count()).toBe(0);
});

// The limit is inclusive: 200 characters are taken, 201 are not.
test.each([
  ['', false],
  ['x'.repeat(201), false],
  [undefined, false],
  ['x'.repeat(200), true],
])('a run named %s', async (run, taken) => {
  const { begin, count } = chatWork();
  expect(await begin.fromPage(page().caller, run)).toBe(taken);
  expect(count()).toBe(taken ? 1 : 0);
});

test('no answer begins while the engine is replaced', async () => {
  const { begin, state } = chatWork();
  state.refused = true;
  expect(await begin.fromPage(page().caller, 'run')).toBe(false);
});
