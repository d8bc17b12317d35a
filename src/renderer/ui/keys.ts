const isMac = /mac/i.test(navigator.platform);

/** How a shortcut is written on this computer: "Ctrl N", or "⌘ N". */
export function shortcut(key: string): string {
  return `${isMac ? '⌘' : 'Ctrl'} ${key}`;
}

/** Whether the key that makes a shortcut is held: on a Mac, Ctrl moves in a text. */
export const holdsCommand = (event: Pick<KeyboardEvent, 'ctrlKey' | 'metaKey'>) =>
  isMac ? event.metaKey : event.ctrlKey;
