/*
 * Drives `ChangeGuard` from no value to `false` to `true` on a clock set by hand, and records
 * which clicks reach the button.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { ChangeGuard } from './index.ts';

test('the second click of two does nothing on the button that came in between, a later one does', () => {
  let now = 10_000;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  const press = vi.fn();
  const show = (running?: boolean) => (
    <ChangeGuard of={running}>
      <button type="button" onClick={() => press(running)}>
        Gateway
      </button>
    </ChangeGuard>
  );
  const click = () => {
    const event = new MouseEvent('click', { bubbles: true });
    // The guard subtracts its `performance.now()` stamp from this, so both must read the same
    // clock.
    Object.defineProperty(event, 'timeStamp', { value: now });
    fireEvent(screen.getByText('Gateway'), event);
  };
  const { rerender } = render(show());
  rerender(show(false));
  click();
  // This change is stamped 10,000: the click at 10,200 is swallowed and the one at 10,600 passes,
  // so the default wait must be above 200 ms and at most 600.
  rerender(show(true));
  now += 200;
  click();
  expect(press.mock.calls).toEqual([[false]]);
  now += 400;
  click();
  expect(press.mock.calls).toEqual([[false], [true]]);
});
