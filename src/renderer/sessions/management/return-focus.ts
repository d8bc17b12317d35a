import type { MenuTarget } from './types.ts';

/**
 * Gives the focus back to where a menu was opened, unless the user has put it elsewhere. The row may have moved to
 * another section by then, or be gone, so this waits until the list is drawn. Whoever opened it by a press beside a chat
 * types on in that: a key on another chat's row would open it.
 */
export function returnFocus({ id, place, list, origin }: MenuTarget, goOnTyping?: () => boolean): void {
  requestAnimationFrame(() => {
    if (!document.activeElement?.matches('body, [role="dialog"]')) return;
    if (origin === 'sidebar' && goOnTyping?.()) return;
    const rows = [...(list?.querySelectorAll<HTMLElement>('[data-session]') ?? [])];
    const row = rows.find(({ dataset }) => dataset.session === id) ?? rows[0];
    const to = place.opener.isConnected ? place.opener : row?.querySelector<HTMLElement>('.hit');
    to?.focus({ preventScroll: true });
  });
}
