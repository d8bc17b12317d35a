import { expect, test, vi } from 'vitest';
import { beginProfileRuntimeTransition } from '../engine-state/index.ts';
import { createRenewals } from './renewal.ts';

function renewals() {
  const parts = { isAtWork: vi.fn(async () => false), renew: vi.fn(async () => true), pollMs: 1 };
  return { ...parts, ...createRenewals(parts) };
}

test('changes during an answer wait for its end, and share one renewal', async () => {
  const { isAtWork, renew, renewProfileWhenIdle, isWaiting, whenRenewed } = renewals();
  isAtWork.mockResolvedValue(true);
  expect([await renewProfileWhenIdle('work'), await renewProfileWhenIdle('work')]).toEqual(['waiting', 'waiting']);
  expect([isWaiting('work'), renew.mock.calls.length]).toEqual([true, 0]);
  isAtWork.mockResolvedValue(false);
  await whenRenewed('work');
  expect([isWaiting('work'), renew.mock.calls.length]).toEqual([false, 1]);
});

test('a server that does not reply protects nothing; a switch under way is waited for', async () => {
  const { isAtWork, renew, renewProfileWhenIdle } = renewals();
  isAtWork.mockRejectedValue(new Error('no reply'));
  const lease = beginProfileRuntimeTransition('work');
  const renewed = renewProfileWhenIdle('work');
  await new Promise(setImmediate);
  expect(renew).not.toHaveBeenCalled();
  lease?.release();
  expect(await renewed).toBe('renewed');
});

test('a change during a renewal gets another one, whose failure it hears of', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { renew, renewProfileWhenIdle } = renewals();
  const first = Promise.withResolvers<boolean>();
  renew.mockReturnValueOnce(first.promise).mockRejectedValueOnce(new Error('stuck'));
  const early = renewProfileWhenIdle('work');
  await vi.waitFor(() => expect(renew).toHaveBeenCalled());
  const late = renewProfileWhenIdle('work');
  first.resolve(true);
  expect([await early, await late]).toEqual(['renewed', 'failed']);
});
