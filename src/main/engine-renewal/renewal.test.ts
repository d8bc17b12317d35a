import { expect, test, vi } from 'vitest';
import { beginProfileRuntimeTransition } from '../engine-state/index.ts';
import { createRenewals, type RenewalResult } from './renewal.ts';

function renewals() {
  const parts = {
    isAtWork: vi.fn(async () => false),
    renew: vi.fn(async (): Promise<'renewed' | 'busy' | 'failed'> => 'renewed'),
    pollMs: 1,
  };
  return { ...parts, ...createRenewals(parts) };
}

test('changes during an answer wait for its end, and share one renewal', async () => {
  const { isAtWork, renew, renewWhenIdle, isWaiting, whenRenewed } = renewals();
  isAtWork.mockResolvedValue(true);
  expect([await renewWhenIdle('work'), await renewWhenIdle('work')]).toEqual(['waiting', 'waiting']);
  expect([isWaiting('work'), renew.mock.calls.length]).toEqual([true, 0]);
  isAtWork.mockResolvedValue(false);
  await whenRenewed('work');
  expect([isWaiting('work'), renew.mock.calls.length]).toEqual([false, 1]);
});

test('work that begins at the last moment is waited for, and so is a switch under way', async () => {
  const { renew, renewWhenIdle, whenRenewed } = renewals();
  renew.mockResolvedValueOnce('busy');
  const lease = beginProfileRuntimeTransition('work');
  const renewed = renewWhenIdle('work');
  await new Promise(setImmediate);
  expect(renew).not.toHaveBeenCalled();
  lease?.release();
  expect(await renewed).toBe('waiting');
  await whenRenewed('work');
  expect(renew).toHaveBeenCalledTimes(2);
});

test('a change that is saved while a renewal finds new work doesn’t wait for the end of that work', async () => {
  const { isAtWork, renew, renewWhenIdle, isWaiting } = renewals();
  const asking = Promise.withResolvers<'busy'>();
  renew.mockReturnValueOnce(asking.promise);
  const early = renewWhenIdle('work');
  await vi.waitFor(() => expect(renew).toHaveBeenCalled());
  const late = renewWhenIdle('work');
  isAtWork.mockResolvedValue(true);
  asking.resolve('busy');
  expect([await early, await late, isWaiting('work')]).toEqual(['waiting', 'waiting', true]);
});

test('a change during a renewal gets another one, whose failure it hears of', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { renew, renewWhenIdle } = renewals();
  const first = Promise.withResolvers<Exclude<RenewalResult, 'waiting'>>();
  renew.mockReturnValueOnce(first.promise).mockRejectedValueOnce(new Error('stuck'));
  const early = renewWhenIdle('work');
  await vi.waitFor(() => expect(renew).toHaveBeenCalled());
  const late = renewWhenIdle('work');
  first.resolve('renewed');
  expect([await early, await late]).toEqual(['renewed', 'failed']);
});
