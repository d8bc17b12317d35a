/*
 * Tries `coordinateDesktopLaunch` against a host of mocks, without a real lock or window. `host`
 * records the notice that the launch hands to `takeInstance`, and `launchAgain` calls it as a
 * later start of the program would. The tests differ in when that happens: before the desktop has
 * loaded, or after.
 */
import { expect, test, vi } from 'vitest';
import type { LaunchWish } from '../../platform/types.ts';
import { coordinateDesktopLaunch, type Desktop, type LaunchHost } from './launch.ts';

function host(changes: Partial<LaunchHost> = {}) {
  const desktop = { startMainProcess: vi.fn(), activateMainWindow: vi.fn(() => true), closeMainWindow: vi.fn() };
  // `push` returns the new length, 1 or more, so the mocked `takeInstance` answers true and the
  // start counts as the first.
  const taken: Parameters<LaunchHost['takeInstance']>[0][] = [];
  return {
    desktop,
    launchAgain: (wish: LaunchWish = 'activate') => taken.forEach((notice) => void notice(wish)),
    host: {
      argv: ['quorvel', 'main.ts'],
      version: '1.2.3',
      writeStdout: vi.fn(),
      quit: vi.fn(),
      takeInstance: vi.fn((notice: (wish: LaunchWish) => void) => taken.push(notice) > 0),
      loadDesktop: vi.fn(async (): Promise<Desktop> => desktop),
      ...changes,
    },
  };
}

test('a question for the version is answered without touching the lock', async () => {
  const given = host({ argv: ['quorvel', 'main.ts', '--version'] });
  expect(await coordinateDesktopLaunch(given.host)).toBe('version');
  expect(given.host.writeStdout).toHaveBeenCalledWith('1.2.3\n');
  expect(given.host.quit).toHaveBeenCalledOnce();
  expect(given.host.takeInstance).not.toHaveBeenCalled();
});

test('a second launch loads nothing, says why, and quits', async () => {
  const given = host({ takeInstance: () => false });
  expect(await coordinateDesktopLaunch(given.host)).toBe('secondary');
  expect(given.host.writeStdout).toHaveBeenCalledWith(expect.stringContaining('already open'));
  expect(given.host.loadDesktop).not.toHaveBeenCalled();
  expect(given.host.quit).toHaveBeenCalledOnce();
});

test('launches that come while the application still loads lead to one activation', async () => {
  const given = host();
  const launched = coordinateDesktopLaunch(given.host);
  // The launch has run up to its wait for `loadDesktop`, so there is no desktop yet. Both calls
  // set the same flag, which leads to a single activation after the start.
  given.launchAgain();
  given.launchAgain();
  expect(await launched).toBe('primary');
  expect(given.desktop.activateMainWindow).toHaveBeenCalledOnce();

  given.launchAgain();
  // The desktop is there now, so this launch reaches it directly: one activation from before and
  // one more make two.
  expect(given.desktop.activateMainWindow).toHaveBeenCalledTimes(2);
});

test('whoever asks it to close starts nothing; the running one closes its window, or ends before it has one', async () => {
  const asking = host({ argv: ['quorvel', 'main.ts', '--ask-to-close'] });
  // The mock grants the lock, which means that no other instance was running to be closed.
  expect(await coordinateDesktopLaunch(asking.host)).toBe('nobody-to-close');
  expect(asking.host.takeInstance).toHaveBeenCalledWith(expect.anything(), 'close');
  expect(asking.host.loadDesktop).not.toHaveBeenCalled();
  expect(asking.host.quit).toHaveBeenCalledOnce();

  const running = host();
  const launched = coordinateDesktopLaunch(running.host);
  running.launchAgain('close');
  // Without a desktop the wish to close goes to `quit`. The mock ends nothing, so the load still
  // finishes, and the next wish reaches `closeMainWindow`.
  expect(running.host.quit).toHaveBeenCalledOnce();
  await launched;
  running.launchAgain('close');
  expect(running.desktop.closeMainWindow).toHaveBeenCalledOnce();
});
