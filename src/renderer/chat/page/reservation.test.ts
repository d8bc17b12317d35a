/*
 * Checks when a reservation tells the main process that work begins and ends, and which waiting
 * messages count as work. The first two tests drive it through a stubbed API and compare the order
 * of calls; the last asks `workOf` and `isBusy` directly.
 */
import { expect, test } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import type { QueueView } from '../requests/index.ts';
import type { DashboardTransportView } from '../transport/index.ts';
import { createReservation } from './reservation.ts';
import { isBusy, workOf } from './work.ts';

/** What the main process was told, as the letters of "begin" and "end". */
function createPage() {
  const { asked } = stubApi({ beginChatActivity: () => true, endChatActivity: () => undefined });
  const activity = { closing: false };
  const page = { atWork: false };
  const reservation = createReservation('run', activity, () => page.atWork);
  // Takes the first letter of each API call's name, so a begin, an end and another begin read
  // "beb".
  const told = () => asked.mock.calls.map(([name]) => name[0]).join('');
  return { reservation, activity, page, told, leave: reservation.begin() };
}

test('a command ends what Enter began; work isn’t ended before it is done', async () => {
  const { reservation, page, told } = createPage();
  void reservation.askEarly();
  await reservation.whileSubmitting(Promise.resolve());
  expect(told()).toBe('be');

  const sending = Promise.withResolvers<void>();
  // Adds the second "b". The `reserve` below takes over this promise, so it adds no other.
  void reservation.askEarly();
  const sent = reservation.whileSubmitting(sending.promise);
  reservation.settle(); // The page is drawn before it has anything to show.
  await reservation.reserve();
  page.atWork = true;
  sending.resolve();
  await sent;
  reservation.settle();
  expect(told()).toBe('beb');
  page.atWork = false;
  reservation.settle();
  // The second call adds nothing, since the "e" has already gone out for this work.
  reservation.settle();
  expect(told()).toBe('bebe');
});

test('work that the engine began by itself counts, until the page goes; nothing begins after that', async () => {
  const { reservation, page, told, leave } = createPage();
  page.atWork = true;
  // Nobody reserved, but the page is at work, so this sends the "b"; `leave` sends the "e"
  // although that work goes on.
  reservation.settle();
  leave();
  reservation.settle();
  await expect(reservation.reserve()).rejects.toThrow('chat-run-closing');
  expect(told()).toBe('be');
});

// Each case has the same single entry and changes one sign at most: the stuck queue or the parked
// engine alone makes it rest.
test.each([
  ['its turn', {}, {}, true],
  ['the user, who decides on it', { stuck: true }, {}, false],
  ['the user, who stopped the turn before it', {}, { queueParked: true }, false],
])('a message that waits for %s', (_, queue, engine, expected) => {
  const quiet = { question: null, approval: null, secret: null } as DashboardTransportView;
  const waiting = { entries: [{}], offered: [], owned: 0 } as unknown as QueueView;
  const signs = { loading: false, legacyAsks: false, dispatching: 0 };
  const work = workOf({ ...signs, engine: { ...quiet, ...engine }, queue: { ...waiting, ...queue } });
  expect(isBusy(work)).toBe(expected);
});
