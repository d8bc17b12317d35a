import { OWN } from '../wire/messages.ts';
import { browserKey } from './browser-keys.ts';
import type { Send } from './line-to-main.ts';

/** The browser's own keys do nothing in our window; what the page leaves goes to the application's menu. */
export function keepBrowserKeysQuiet(send: Send, platform: string): void {
  function onKey(event: KeyboardEvent): void {
    if (event.defaultPrevented || event.getModifierState('AltGraph')) return;
    const name = browserKey(event, platform);
    if (name === null) return;
    event.preventDefault();
    // What an input method has half written would be lost.
    if (!event.repeat && !event.isComposing) send(OWN.key, name);
  }
  // Registered anew at each press, so that it runs after all listeners of the page.
  addEventListener(
    'keydown',
    () => {
      removeEventListener('keydown', onKey);
      addEventListener('keydown', onKey);
    },
    true,
  );
}
