import { expect, test } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { createReservation } from './reservation.ts';

/** What the main process was told, as the letters of "begin" and "end". */
function createPage() {
  const { asked } = stubApi({ beginChatActivity: () => true, endChatActivity: () => undefined });
  const activity = { closing: false };
  const page = { atWork: false };
  const reservation = createReservation('run', activity, () => page.atWork);
  const told = () => asked.mock.calls.map(([name]) => name[0]).join('');
  return { reservation, activity, page, told, leave: reservation.begin() };
}

test('a command ends what Enter began; work isn’t ended before it is done', async () => {
  const { reservation, page, told } = createPage();
  void reservation.askEarly();
  await reservation.whileSubmitting(Promise.resolve());
  expect(told()).toBe('be');

  const sending = Promise.withResolvers<void>();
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
  reservation.settle();
  expect(told()).toBe('bebe');
});

test('work that the engine began by itself counts, until the page goes; nothing begins after that', async () => {
  const { reservation, page, told, leave } = createPage();
  page.atWork = true;
  reservation.settle();
  leave();
  reservation.settle();
  await expect(reservation.reserve()).rejects.toThrow('chat-run-closing');
  expect(told()).toBe('be');
});
