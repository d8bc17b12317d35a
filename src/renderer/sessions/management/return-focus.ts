import type { MenuTarget } from './types.ts';

/**
 * Gives the focus back to where a menu was opened, unless the user has put it elsewhere. The row may have moved to
 * another section by then, or be gone, so this waits until the list is drawn.
 */
export function returnFocus({ id, place, list }: MenuTarget): void {
  requestAnimationFrame(() => {
    if (!document.activeElement?.matches('body, [role="dialog"]')) return;
    const rows = [...(list?.querySelectorAll<HTMLElement>('[data-session]') ?? [])];
    const row = rows.find(({ dataset }) => dataset.session === id) ?? rows[0];
    const to = place.opener.isConnected ? place.opener : row?.querySelector<HTMLElement>('.hit');
    to?.focus({ preventScroll: true });
  });
}
