import type { MenuTarget } from './types.ts';

const rowsIn = (list: HTMLElement | null) => [...(list?.querySelectorAll<HTMLElement>('[data-session]') ?? [])];

/** The conversation and those that stand near it, the next first: who deletes it goes on there. */
export function nearestTo({ id, list }: MenuTarget): (string | undefined)[] {
  const ids = rowsIn(list).map(({ dataset }) => dataset.session);
  const at = ids.indexOf(id);
  return [...ids.slice(at), ...ids.slice(0, Math.max(at, 0)).reverse()];
}

/**
 * Gives the focus back to where a menu was opened, unless the user has put it elsewhere. The row may have moved to
 * another section by then, or be gone, so this waits until the list is drawn. Whoever opened it by a press beside a chat
 * types on in that: a key on another chat's row would open it.
 */
export function returnFocus(
  { place, list, origin }: MenuTarget,
  nearest: (string | undefined)[],
  goOnTyping?: () => boolean,
): void {
  requestAnimationFrame(() => {
    if (!document.activeElement?.matches('body, [role="dialog"]')) return;
    if (origin === 'sidebar' && goOnTyping?.()) return;
    const rows = new Map(rowsIn(list).map((row) => [row.dataset.session, row]));
    const row = rows.get(nearest.find((id) => rows.has(id)));
    const to = place.opener.isConnected ? place.opener : row?.querySelector<HTMLElement>('.hit');
    to?.focus({ preventScroll: true });
  });
}
