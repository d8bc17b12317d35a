/** Whether a dialog has come or gone since the last press that counted. */
let exchanged = false;
let isSecond = false;
let path: EventTarget[] = [];

addEventListener(
  'pointerdown',
  (event) => {
    path = event.composedPath();
  },
  true,
);

/** Where the last press began. What was pressed may be gone by the time that others hear of it. */
export const pressBeganIn = (selector: string): boolean =>
  path.some((place) => place instanceof Element && place.matches(selector));

/** Whatever lies under the pointer now, the second press of a double click wasn't meant for it. */
export function exchangeUnderPointer(): void {
  exchanged = true;
}

function dropSecondPress(event: MouseEvent): void {
  if (event.type === 'mousedown') {
    isSecond = exchanged && event.detail > 1;
    exchanged = isSecond;
  }
  // A key's click counts no presses.
  if (!isSecond || event.detail < 2) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

for (const type of ['mousedown', 'mouseup', 'click', 'dblclick'] as const) {
  addEventListener(type, dropSecondPress, true);
}
