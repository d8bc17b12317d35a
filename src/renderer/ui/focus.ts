let pressed = false;
let walked = false;
addEventListener(
  'pointerdown',
  () => {
    pressed = true;
    walked = false;
  },
  true,
);
addEventListener(
  'keydown',
  ({ key }) => {
    pressed = false;
    walked ||= /^(?:Tab|F6|Arrow\w+)$/.test(key);
  },
  true,
);

/** Whether the user's last act was a press and no key. */
export const isPress = (): boolean => pressed;

/** Whether keys have led the user to where the focus is. */
export const isWalking = (): boolean => walked;

/**
 * Moves the focus. Right after a press it goes without a ring, which would only puzzle those who use the mouse. What was
 * searched for before is selected, as Tab does it: a new word takes its place instead of standing behind it.
 */
export function moveFocus(to: HTMLElement | null | undefined, options: FocusOptions = {}): void {
  const comes = to !== document.activeElement;
  to?.focus(pressed && !to.matches('input, textarea') ? { ...options, focusVisible: false } : options);
  if (comes && to?.matches('[type="search"]')) (to as HTMLInputElement).select();
}

/** It, and then what stands near it in a list, the next first: who has removed it goes on there. */
export function nearestTo<Item>(item: Item, list: readonly Item[]): Item[] {
  const at = list.indexOf(item);
  return at < 0 ? [item, ...list] : [...list.slice(at), ...list.slice(0, at).reverse()];
}

/** For what takes time: a test whether it may take the focus then. Who has begun to type elsewhere keeps it. */
export function mayTakeFocusLater(): () => boolean {
  const before = document.activeElement;
  return () => document.activeElement === before || !document.activeElement?.matches('input, textarea');
}

/** What each menu that has no button was opened from. */
export const menuOpeners = new WeakMap<Element, HTMLElement>();

/** Who gets the focus back from a dialog: what has it now, or what opened its menu, since menus are gone by then. */
export function opener(): HTMLElement | null {
  let element = document.activeElement;
  for (let menu = element?.closest('[role="menu"]'); menu; menu = element?.closest('[role="menu"]')) {
    element = menuOpeners.get(menu) ?? document.getElementById(menu.getAttribute('aria-labelledby') ?? '');
  }
  return element instanceof HTMLElement ? element : null;
}

/** Whether a dialog stands over the window: nobody would see what a key changes behind it. */
export const isCovered = (): boolean => document.querySelector('.scrim:not([data-state="closed"])') !== null;
