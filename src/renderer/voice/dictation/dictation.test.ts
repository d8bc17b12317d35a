/*
 * Checks what dictation tells the user when no microphone opens, how spoken text joins the draft,
 * and how long the page is held. The first and last tests run `start()` against a stubbed
 * `navigator`, which must be in place before the call; the middle one uses `captureDraft`
 * directly. The hosts are partial objects cast to their type, so a path that reads one more member
 * needs it added here.
 */
import { expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import type { SpokenDraft, VoiceHost } from '../host.ts';
import { createDictation } from './dictation.ts';
import { captureDraft } from './draft.ts';

// `getUserMedia` rejects alike in both rows; only the answer about access differs, and it alone
// must decide the advice.
test.each([
  ['a computer without a microphone', true, 'input device'],
  ['a system that refuses it', false, 'Allow it in the system settings'],
])('%s is told what to look at', async (_, requestMicrophoneAccess, words) => {
  setLocale('en');
  stubApi({ requestMicrophoneAccess: () => requestMicrophoneAccess });
  const getUserMedia = () => Promise.reject(new DOMException('Requested device not found', 'NotFoundError'));
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } });
  const told = vi.fn();
  const host = { draft: { read: () => undefined } } as unknown as VoiceHost;
  await createDictation(() => host, told).start();
  expect(told.mock.calls).toEqual([[expect.stringContaining(words)]]);
});

test.each([
  ['早上好。', '停', '早上好。停'],
  ['Good morning. ', 'Stop', 'Good morning. Stop'],
  [' \n', 'Stop', 'Stop'],
])('behind %j stands %j as it would be typed', (text, said, whole) => {
  const update = vi.fn(() => ({ status: 'updated' }));
  // The stub has no revisions, so the text counts as unchanged and `update` gets undefined as its
  // second argument. A draft of mere whitespace counts as empty.
  captureDraft({ read: () => ({ text }), update } as unknown as SpokenDraft)(said);
  expect(update.mock.calls).toEqual([[{ text: whole }, undefined]]);
});

test('the page, with which it would end, is kept until it is over; only Escape in its own chat drops it', async () => {
  stubApi({ requestMicrophoneAccess: () => true });
  class Recorder extends EventTarget {
    static isTypeSupported = () => true;
    state = 'inactive';
    start() {}
  }
  vi.stubGlobal('MediaRecorder', Recorder);
  const microphone = { getTracks: () => [], getAudioTracks: () => [] };
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => microphone } });
  const holdPage = vi.fn<VoiceHost['holdPage']>();
  const host = { draft: { read: () => undefined }, holdPage, visible: false } as unknown as VoiceHost;
  const pressEscape = () => window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  await createDictation(() => host, vi.fn()).start();
  const over = vi.fn();
  const held = holdPage.mock.calls[0]?.[0].then(over);
  pressEscape();
  // Had the first Escape settled the promise, `over` would already be queued ahead of this
  // continuation. One turn is therefore enough to prove that it was ignored while the host wasn't
  // visible.
  await Promise.resolve();
  expect(over).not.toHaveBeenCalled();
  host.visible = true;
  pressEscape();
  await held;
  expect(over).toHaveBeenCalledOnce();
});
