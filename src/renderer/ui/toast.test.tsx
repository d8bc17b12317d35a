/*
 * Checks that a very long toast isn't dismissed early.
 */
import { act, render, screen } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Toasts, toast } from './toast.tsx';

const DAY_MS = 86_400_000;

test('a notice for a month stands for weeks', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  render(<Toasts closeLabel="Close" />);
  // 30 days are 2,592,000,000 ms, more than the 2,147,483,647 a timer can hold, or about 24.8
  // days.
  act(() => void toast('The service moves', { durationMs: 30 * DAY_MS }));
  act(() => void vi.advanceTimersByTime(20 * DAY_MS));
  expect(screen.queryByText('The service moves')).not.toBeNull();
});
