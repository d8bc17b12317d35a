const isMac = /mac/i.test(navigator.platform);

/** How a shortcut is written on this computer: "Ctrl N", or "⌘ N". */
export function shortcut(key: string): string {
  return `${isMac ? '⌘' : 'Ctrl'} ${key}`;
}
