/*
 * Checks when `noteUse` reports that somebody is there, using fake timers and a hand-set
 * `userActivation`.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { raise } from '../window-events.ts';
import { noteUse } from './note-use.ts';

test('whoever talks, or works in a framed page, is at the window', () => {
  vi.useFakeTimers();
  const activation = { hasBeenActive: false, isActive: false };
  vi.stubGlobal('navigator', { userActivation: activation });
  const authNoteUse = vi.fn(async () => undefined);
  stubApi({ authNoteUse });
  const off = noteUse();
  onTestFinished(() => {
    off();
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  raise('voice:heard');
  expect(authNoteUse, 'only opened').not.toHaveBeenCalled();

  activation.hasBeenActive = true;
  raise('voice:heard');
  expect(authNoteUse).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(60_000);
  expect(authNoteUse, 'left alone').toHaveBeenCalledTimes(1);
  activation.isActive = true;
  // The timer ticks every 4 seconds and reports are at least 30 apart. The first came at 0, so the
  // ticks at 64 and 96 seconds report and the one at 128 lies beyond this minute: three in all.
  vi.advanceTimersByTime(60_000);
  expect(authNoteUse).toHaveBeenCalledTimes(3);
});
