import { moveFocus } from './focus.ts';

/**
 * The class of a part of a page whose controls may go while they have the focus: the nearest row or heading gets it, or
 * the page's heading when nothing is left, and in a dialog the part itself.
 */
export const KEEPS_FOCUS = 'keeps-focus';

/** Never a neighbour's button: one key too many would install or switch what nobody chose. */
const PLACES = '.row, h1, h2, h3';

/** Noted beforehand, since a control that has gone has no neighbours. */
let held: { control: HTMLElement; region: HTMLElement; neighbours: HTMLElement[] } | undefined;

const changes = new MutationObserver(() => {
  if (!held) return;
  const { control, region, neighbours } = held;
  if (!region.isConnected) return release();
  const active = document.activeElement;
  if (active !== control && !active?.contains(region)) return;
  if (control.isConnected) {
    if (control.matches(':disabled')) settleOn(control.closest('.row, .disclosure'));
    return;
  }
  const left = neighbours.find((place) => place.isConnected) ?? region.closest('.sheet')?.querySelector('h1');
  if (left) return settleOn(left);
  region.tabIndex = -1;
  region.focus({ preventScroll: true, focusVisible: false }); // a ring around a whole part would only puzzle
});

addEventListener('focusin', ({ target: control }) => {
  if (!(control instanceof HTMLElement)) return;
  const region = control.closest<HTMLElement>(`.${KEEPS_FOCUS}`);
  // Dialogs and menus only borrow the focus.
  if (!region && control.closest('.dialog, [role="menu"]')) return;
  release();
  if (!region) return;
  held = { control, region, neighbours: neighboursOf(control, region) };
  changes.observe(region, { subtree: true, childList: true, attributeFilter: ['disabled'] });
  changes.observe(document.body, { childList: true }); // where a dialog closes
});

function release(): void {
  held = undefined;
  changes.disconnect();
}

/** The nearest first, and of those as near, what follows before what precedes. */
function neighboursOf(control: HTMLElement, region: Element): HTMLElement[] {
  const found = new Set<HTMLElement>();
  const follows = (place: Node) => control.compareDocumentPosition(place) & Node.DOCUMENT_POSITION_FOLLOWING;
  for (let around = control.parentElement; around && region.contains(around); around = around.parentElement) {
    if (around.matches(PLACES)) found.add(around);
    const places = [...around.querySelectorAll<HTMLElement>(PLACES)];
    for (const place of [...places.filter(follows), ...places.reverse()]) found.add(place);
  }
  return [...found];
}

function settleOn(place: HTMLElement | null | undefined): void {
  if (!place) return;
  const summary = place.querySelector<HTMLElement>('.hit');
  if (!summary && place.tabIndex < 0) place.tabIndex = -1;
  moveFocus(summary ?? place, { preventScroll: true });
}
