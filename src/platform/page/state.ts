/*
 * Listens for focus, resizing and theme changes and sends them on, resizes only once they settle
 * and the look only when it differs from the last one told.
 */
import { OWN } from '../wire/messages.ts';
import type { Send } from './line-to-main.ts';

const RESIZE_SETTLED_MS = 250;

/** Tells the main process what the browser doesn't: focus, a changed size and the look of the theme. */
export function reportWindowState(send: Send): void {
  const tellFocus = () => send(OWN.focus, document.hasFocus());
  addEventListener('focus', tellFocus);
  addEventListener('blur', tellFocus);
  // No event tells the state at the start.
  tellFocus();

  let settled: ReturnType<typeof setTimeout> | undefined;
  addEventListener('resize', () => {
    clearTimeout(settled);
    settled = setTimeout(() => send(OWN.resized), RESIZE_SETTLED_MS);
  });

  let told = '';
  const tellLook = () => {
    const scheme = getComputedStyle(document.documentElement).colorScheme;
    // The body's colour counts first; a fully transparent one gives way to the root's.
    const colour = [document.body, document.documentElement]
      .map((element) => getComputedStyle(element).backgroundColor)
      .find((value) => value !== 'rgba(0, 0, 0, 0)');
    if (!colour || told === colour + scheme) return;
    told = colour + scheme;
    send(OWN.look, colour, scheme);
  };
  addEventListener('load', () => {
    tellLook();
    // A theme may be switched by an attribute of the root, such as its class.
    new MutationObserver(tellLook).observe(document.documentElement, { attributes: true });
  });
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', tellLook);
}
