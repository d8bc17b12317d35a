/*
 * Shows a menu as a popover at the last pointer position and gives the choice as a promise.
 * `followPointer` has to run first, or the menu appears in the top left corner. A click on an
 * item, Escape and a press elsewhere all end in the popover's closing, which settles the promise.
 */
import { createClosedBox } from './closed-box.ts';

let pointer = { x: 0, y: 0 };

/** Remembers where the pointer was last, for the menu. */
export function followPointer(): void {
  for (const type of ['pointerdown', 'contextmenu'] as const) {
    const remember = ({ clientX, clientY }: MouseEvent) => {
      pointer = { x: clientX, y: clientY };
    };
    // In the capture phase, so that a page listener that stops the event doesn't hide it.
    addEventListener(type, remember, true);
  }
}

const STYLE = `
  :host {
    all: initial; color-scheme: inherit; position: fixed; inset: auto; margin: 0; padding: 4px; min-width: 140px;
    background: var(--raised, Canvas); color: var(--text, CanvasText); font: var(--body, menu);
    border-radius: var(--round-large, 8px); box-shadow: var(--shadow-menu, 0 0 0 1px #8884, 0 4px 16px #0004);
  }
  button {
    all: unset; display: block; box-sizing: border-box; width: 100%; padding: 6px 12px;
    border-radius: var(--round, 5px); white-space: nowrap; cursor: default;
  }
  button:focus { background: var(--hover, #8883); }
`;

/** A menu at the pointer, out of reach of the page's styles. Gives the index of the chosen label, null when dismissed. */
export function showMenu(labels: string[]): Promise<number | null> {
  const { host, box } = createClosedBox(STYLE);
  host.popover = 'auto';
  host.role = 'menu';
  let chosen: number | null = null;
  const items = labels.map((label, index) => {
    const item = document.createElement('button');
    item.role = 'menuitem';
    item.textContent = label;
    item.addEventListener('pointerenter', () => item.focus());
    item.addEventListener('click', () => {
      // Set before hiding, because the closing reads it.
      chosen = index;
      host.hidePopover();
    });
    return item;
  });
  box.append(...items);
  host.addEventListener('mousedown', (event) => event.preventDefault()); // else the page's selection is lost
  host.addEventListener('keydown', (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    // Wraps around: of 4 items, down from index 3 gives 4 % 4 = 0, and up from 0 gives -1, which
    // `at` takes as the last.
    items.at((items.indexOf(box.activeElement as HTMLButtonElement) + step) % items.length)?.focus();
  });
  document.body.append(host);
  host.showPopover();
  // Measured only now, as a hidden popover has no size. In a window 800 wide, a menu of 140 at x =
  // 790 moves to 656.
  const { width, height } = host.getBoundingClientRect();
  host.style.left = `${Math.max(4, Math.min(pointer.x, innerWidth - width - 4))}px`;
  host.style.top = `${Math.max(4, Math.min(pointer.y, innerHeight - height - 4))}px`;
  items[0]?.focus();
  return new Promise((done) => {
    host.addEventListener('toggle', (event) => {
      // The opening fires this event too.
      if (event.newState !== 'closed') return;
      host.remove();
      done(chosen);
    });
  });
}
