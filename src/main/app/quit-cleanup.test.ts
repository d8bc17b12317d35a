import { expect, test, vi } from 'vitest';
import { createQuitCleanup } from './quit-cleanup.ts';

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
  expect(ran).toEqual(['first']);
  expect(errors.mock.calls.map(([line, step]) => `${line} ${step}`)).toEqual(['[MAIN QUIT] Cleanup unverified: first']);
  release.resolve();
  await vi.waitFor(() => expect(app.ended).toHaveBeenCalledOnce());
  expect(ran).toEqual(['first', 'third']);
});
