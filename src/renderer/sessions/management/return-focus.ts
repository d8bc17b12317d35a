import { nearestTo } from '../../ui/index.ts';
import type { MenuTarget } from './types.ts';

const rowsIn = (list: HTMLElement | null) =>
  new Map(
    [...(list?.querySelectorAll<HTMLElement>('[data-session]') ?? [])].map((row) => [row.dataset.session ?? '', row]),
  );

/** The conversations by which the way back is found once this one may be gone. */
export const placeInList = ({ id, list }: MenuTarget): string[] => nearestTo(id, [...rowsIn(list).keys()]);

/**
 * Gives the focus back to where a menu was opened, unless the user has put it elsewhere. The row may have moved to
 * another section by then, or be gone, so this waits until the list is drawn. Whoever opened it by a press beside a chat
 * types on in that: a key on another chat's row would open it.
 */
export function returnFocus(
  { place, list, origin }: MenuTarget,
  nearest: readonly string[],
  goOnTyping?: () => boolean,
): void {
  requestAnimationFrame(() => {
    if (!document.activeElement?.matches('body, [role="dialog"]')) return;
    if (origin === 'sidebar' && goOnTyping?.()) return;
    const rows = rowsIn(list);
    const row = rows.get(nearest.find((id) => rows.has(id)) ?? '');
    const to = place.opener.isConnected ? place.opener : row?.querySelector<HTMLElement>('.hit');
    to?.focus({ preventScroll: true });
  });
}
