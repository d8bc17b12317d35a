/*
 * Checks which window states `raiseWindow` sets on its way, by starting state and by whether the
 * window is covered.
 */
import { expect, test } from 'vitest';
import type { Host } from '../browser/host.ts';
import { raiseWindow } from './bounds.ts';

test.each([
  ['normal', false, []],
  ['minimized', false, ['normal']],
  ['normal', true, ['minimized', 'normal']],
  ['maximized', true, ['minimized', 'normal']],
  ['minimized', true, ['normal']],
  ['fullscreen', true, []],
])('a %s window, covered: %s, is raised by way of %j', async (windowState, covered, states) => {
  const turns: unknown[] = [];
  // Stands in for both browser and page. It reports the starting state throughout and notes only
  // changes of bounds, so bringing to front leaves no entry.
  const send = async (method: string, { bounds }: { bounds?: { windowState: string } } = {}) => {
    if (method === 'Browser.setWindowBounds') turns.push(bounds?.windowState);
    return { windowId: 1, bounds: { windowState } };
  };
  await raiseWindow({ browser: { send }, page: { id: 'a', send } } as unknown as Host, covered);
  expect(turns).toEqual(states);
});
