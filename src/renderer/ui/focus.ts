let pressed = false;
addEventListener('pointerdown', () => (pressed = true), true);
addEventListener('keydown', () => (pressed = false), true);

/** Moves the focus. Right after a press it goes without a ring, which would only puzzle those who use the mouse. */
export function moveFocus(to: HTMLElement | null | undefined): void {
  to?.focus(pressed && !to.matches('input, textarea') ? { focusVisible: false } : {});
}
