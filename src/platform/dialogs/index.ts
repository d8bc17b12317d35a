/*
 * Shows the application's dialogs one at a time and picks how each is drawn: questions and
 * passwords as pages in a dialog window, paths through the system's chooser or else a list in a
 * window of our own. `ask` and `choose` both go through `inTurn`, which looks up the host only
 * when the turn has come, so a window that closed in the meantime is noticed. The error box stands
 * outside this queue.
 */
import type { Host } from '../browser/host.ts';
import type { AppWindow, Dialogs } from '../types.ts';
import { chooseWithSystem } from './choose.ts';
import type { Choice } from './chooser-commands.ts';
import { blockPage, type DialogWindow, showDialog } from './dialog-window.ts';
import { showErrorBox } from './error-box.ts';
import { passwordDialog } from './password.ts';
import { pathListDialog } from './path-list.ts';
import { questionDialog } from './question.ts';

interface DialogOptions {
  title: string;
  /** The browser behind that window, or behind the main one; null when there is no window to ask in. */
  hostOf(window: AppWindow | undefined): Promise<Host> | null;
  /** Nobody could use the system's choosers. */
  headless: boolean;
}

/** Dialogs over the main window, one after the other. Without a window, or when it closes, they count as cancelled. */
export function createDialogs({ title, hostOf, headless }: DialogOptions): Dialogs {
  // Tail of the queue. What a dialog throws is caught in `inTurn` before it gets here, so one
  // failure doesn't stop the dialogs after it.
  let last: Promise<unknown> = Promise.resolve();

  function inTurn<T>(window: AppWindow | undefined, show: (host: Host | undefined) => Promise<T>): Promise<T | null> {
    const shown = last.then(async () => {
      try {
        return await show((await hostOf(window)) ?? undefined);
      } catch (error) {
        console.warn('[platform] No dialog:', (error as Error).message);
        return null;
      }
    });
    last = shown;
    return shown;
  }

  async function ask(window: AppWindow | undefined, dialog: DialogWindow): Promise<unknown> {
    return inTurn(window, async (host) => (host ? showDialog(host, dialog) : null));
  }

  async function choose(window: AppWindow | undefined, choice: Choice): Promise<string | null> {
    return inTurn(window, async (host) => {
      if (!headless) {
        if (host) blockPage(host.page, true);
        const path = await chooseWithSystem(choice, {
          closed: host?.page.closed,
          onOpen(raise) {
            if (host) host.raiseChooser = raise;
          },
        });
        if (host) {
          host.raiseChooser = undefined;
          blockPage(host.page, false);
        }
        // Undefined means that the system gave no answer, so the list below takes over. A null is
        // an answer too: it is returned, and cancelling doesn't open a second chooser.
        if (path !== undefined) return path;
      }
      return host ? ((await showDialog(host, pathListDialog(choice))) as string | null) : null;
    });
  }

  return {
    error: showErrorBox,
    async ask({ window, ...question }) {
      // No answer falls back to the question's `cancel`, then to button 0. With `cancel: 2`,
      // Escape yields 2, while a click on the first button yields 0, which `??` keeps.
      return ((await ask(window, questionDialog(title, question))) as number | null) ?? question.cancel ?? 0;
    },
    password: async ({ window, page }) => (await ask(window, passwordDialog(page))) as string | null,
    folder: async ({ window } = {}) => choose(window, { kind: 'folder' }),
    file: async ({ window, ...wanted }) => choose(window, { kind: 'file', ...wanted }),
    save: async ({ window, ...wanted }) => choose(window, { kind: 'save', ...wanted }),
  };
}
