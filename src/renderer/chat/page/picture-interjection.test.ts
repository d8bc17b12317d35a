/*
 * Puts a real outbox and request queue behind the picture interjection and sends the same picture
 * twice: before the engine has begun the question ahead of it, and after.
 */
import { expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { createOutbox } from '../outbox/index.ts';
import { createRequestQueue } from '../requests/index.ts';
import { type ChatAttachment, createTurn } from '../rows/index.ts';
import { ChatRunActivity } from '../runs/index.ts';
import { createPictureInterjection } from './picture-interjection.ts';

const picture: ChatAttachment = {
  id: 'p',
  kind: 'image',
  name: 'p.png',
  mime: 'image/png',
  size: 1,
  dataUrl: 'data:,',
};

test('a picture behind a question that the engine hasn’t begun waits for its turn, and stops nothing', async () => {
  stubApi({ keepMessage: () => {}, keepMessageFiles: () => {}, releaseMessages: () => {} });
  const activity = new ChatRunActivity();
  const outbox = createOutbox('r', () => ({ profile: 'default', sessionId: null }));
  const conditions = () => ({ outage: false, occupied: true });
  const queue = createRequestQueue({ activity, outbox, conditions, send: async () => undefined, tell: () => {} });
  outbox.keep('q', { text: 'What is this?', attachments: [] });
  const turn = createTurn('user');
  outbox.carry('q', turn);
  const captureStop = vi.fn();
  // The cast below turns type checks off, so a member that is lacking here shows only when the
  // test runs.
  const deps = {
    ...{ activity, outbox, queue, follow: () => {}, tell: () => {} },
    isPaused: () => false,
    isAnswering: () => true,
    // Asked anew at each call, so one `interrupt` can take both ways.
    hasBegun: () => !outbox.hasUnbegun(),
    legacy: { captureStop },
    actions: {},
    now: () => ({ outage: true }),
  };
  const interrupt = createPictureInterjection(deps as never);
  expect(await interrupt('', [picture])).toBe(true);
  expect(queue.view().entries).toMatchObject([{ text: '', attachments: [picture] }]);
  // Were no handler set on the turn, this would do nothing, and the second picture would be queued
  // like the first.
  turn.onBegun?.();
  // From now on it interrupts, which an outage of the model forbids.
  expect([await interrupt('', [picture]), queue.view().entries.length]).toEqual([false, 1]);
  // Covers both calls: neither the queued picture nor the refused one took a stop.
  expect(captureStop).not.toHaveBeenCalled();
});
