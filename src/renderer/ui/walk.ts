import type { KeyboardEvent } from 'react';

/**
 * Walks along the buttons of a list with the arrow keys, Home and End. Its rows then need no stops of their own in the
 * Tab order, so a long list never stands between the user and what comes after it.
 */
export function walkWithArrows(event: KeyboardEvent<HTMLElement>, stops = 'button:not(:disabled)'): void {
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>(stops)];
  const at = rows.indexOf(document.activeElement as HTMLElement);
  const next = { ArrowUp: at - 1, ArrowDown: at + 1, Home: 0, End: rows.length - 1 }[event.key];
  if (at === -1 || next === undefined || event.altKey || event.ctrlKey || event.metaKey) return;
  event.preventDefault();
  rows[next]?.focus();
}
