import type { Host } from '../browser/host.ts';
import { evaluate } from '../browser/page-target.ts';
import type { AppWindow, Menus } from '../types.ts';
import { RECEIVER } from '../wire/messages.ts';

interface MenusWithKeys extends Menus {
  press(key: string, window: AppWindow): void;
}

/** The browser's window has no menu bar, so the menu's commands live by their keys, and the page draws the small menu. */
export function createMenus(hostOf: (window: AppWindow) => Promise<Host> | null): MenusWithKeys {
  const commands = new Map<string, (window: AppWindow) => void>();
  return {
    commands(keys) {
      commands.clear();
      for (const [key, command] of Object.entries(keys)) commands.set(key, command);
    },
    press: (key, window) => commands.get(key)?.(window),
    async popup(window, labels) {
      try {
        const host = await hostOf(window);
        return host ? await evaluate(host.page, `${RECEIVER}.menu(${JSON.stringify(labels)})`) : null;
      } catch {
        return null; // the page was left with the menu open
      }
    },
  };
}
