/*
 * Drives the quit cleanup against a shell that imitates how the desktop quits. The first test
 * gives it three steps of its own and halts the list in the middle with a promise that the test
 * holds. The second runs the list from `quitSteps`, with proxies in place of the platform and the
 * subsystems. Both call `quit()` and then wait for `ended`, which is reached only by a request
 * that no listener holds: here the one that the cleanup makes itself at its end.
 */
import { expect, test, vi } from 'vitest';
import type { Platform } from '../../platform/types.ts';
import { createQuitCleanup } from './quit-cleanup.ts';
import { quitSteps } from './quit-steps.ts';
import type { Subsystems } from './subsystems.ts';

/** Quits like the desktop: asks the listeners, and ends unless one holds it. */
function shell() {
  const listeners: ((request: { hold(): void }) => void)[] = [];
  const ended = vi.fn();
  const quit = () => {
    let held = false;
    for (const listener of listeners) listener({ hold: () => (held = true) });
    if (!held) ended();
  };
  return { onQuit: (listener: (typeof listeners)[number]) => void listeners.push(listener), quit, ended };
}

test('however often quitting is asked for, one list runs, past every failure, and then the application ends once', async () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {});
  const app = shell();
  const ran: string[] = [];
  const release = Promise.withResolvers<void>();
  const cleanup = createQuitCleanup(app, [
    {
      name: 'first',
      run: () => {
        ran.push('first');
        throw new Error('no');
      },
    },
    { name: 'second', run: () => release.promise, awaited: true },
    { name: 'third', run: () => void ran.push('third') },
  ]);
  cleanup.install();

  expect(cleanup.quitting()).toBe(false);
  app.quit();
  app.quit();
  expect(cleanup.quitting()).toBe(true);
  // The list begins inside the first `quit()`: 'first' has thrown and 'second' is pending, so
  // 'third' has not run yet, and the second request has begun no further list.
  expect(ran).toEqual(['first']);
  expect(errors.mock.calls.map(([line, step]) => `${line} ${step}`)).toEqual(['[MAIN QUIT] Cleanup unverified: first']);
  release.resolve();
  await vi.waitFor(() => expect(app.ended).toHaveBeenCalledOnce());
  expect(ran).toEqual(['first', 'third']);
});

/** Stands for all subsystems: whatever function of theirs is called, `call` answers. */
function partsThat(call: (name: string) => Promise<unknown>) {
  // Reading `boxes.finish` gives a function that answers with `call('boxes.finish')`.
  const part = (owner: string) => new Proxy({}, { get: (_, name) => () => call(`${owner}.${String(name)}`) });
  return new Proxy({}, { get: (_, owner) => part(String(owner)) }) as Subsystems & Platform;
}

test('an update replaces the program once all else has ended, and the application waits for it', async () => {
  const app = shell();
  const moment = () => new Promise((resolve) => setTimeout(resolve, 2));
  const installed = Promise.withResolvers<void>();
  const calls: string[] = [];
  const running = new Set<string>();
  let besideUpdate: string[] | undefined;
  const parts = partsThat(async (name) => {
    calls.push(name);
    if (name === 'updater.installOnQuit') {
      // A copy, since the set goes on changing; if it is empty, no earlier step is still at work.
      besideUpdate = [...running];
      return installed.promise;
    }
    running.add(name);
    await moment();
    running.delete(name);
    // `dashboardsEnded` takes `clean` out of this answer.
    return { clean: true };
  });
  createQuitCleanup(app, quitSteps(parts, parts)).install();
  app.quit();
  await vi.waitFor(() => expect(besideUpdate).toEqual([]));
  // Gives an end that comes too early the time to show.
  await moment();
  expect(app.ended).not.toHaveBeenCalled();
  installed.resolve();
  await vi.waitFor(() => expect(app.ended).toHaveBeenCalledOnce());
  expect(calls.at(-1)).toBe('updater.installOnQuit');
});
