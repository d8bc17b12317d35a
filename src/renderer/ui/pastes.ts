import type { ClipboardEvent } from 'react';

/** Pastes what `plain` makes of the text. The browser itself writes it, so that Undo brings back what stood there. */
export const pastes = (plain: (text: string) => string) => (event: ClipboardEvent) => {
  const text = event.clipboardData.getData('text/plain');
  if (plain(text) === text) return;
  event.preventDefault();
  document.execCommand('insertText', false, plain(text));
};
