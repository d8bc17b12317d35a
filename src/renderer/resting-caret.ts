import { onWindowEvent } from './window-events.ts';

/** As long as the desktop's own fields go on. */
const BLINKS_MS = 10_000;

/** Each blink wakes the whole browser, so a field that nobody types in soon shows a steady cursor. */
export function letCaretRest(): void {
  let timer: ReturnType<typeof setTimeout>;
  let resting: HTMLElement | undefined;

  function blink(): void {
    clearTimeout(timer);
    resting?.style.removeProperty('caret-animation');
    resting = undefined;
    timer = setTimeout(rest, BLINKS_MS);
  }
  function rest(): void {
    const { activeElement } = document;
    if (!(activeElement instanceof HTMLElement)) return;
    resting = activeElement;
    resting.style.setProperty('caret-animation', 'manual');
  }

  for (const sign of ['keydown', 'pointerdown', 'focusin'] as const) onWindowEvent(sign, blink);
  blink();
}
