import { letterOf } from '../../shared/letter-of.ts';

interface KeyPress {
  key: string;
  code: string;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

/** With Ctrl or Command these open and close browser windows, bookmarks, history, downloads, printing and so on. */
const TAKEN = /^[BDGHJKLNOPRSTUW1-9]$/;
const FUNCTION_KEYS = ['F1', 'F3', 'F5', 'F6', 'F7'];

/** Name of a key combination that a browser would use for itself, like "CmdOrCtrl+N"; null for all others. */
export function browserKey(press: KeyPress, platform: string): string | null {
  const mac = platform === 'darwin';
  const command = mac ? press.metaKey : press.ctrlKey;
  // "BrowserRefresh" and the like: some keyboards have keys of their own for a browser.
  if (FUNCTION_KEYS.includes(press.key) || press.key.startsWith('Browser')) return press.key;
  if (press.shiftKey && press.key === 'Escape') return 'Shift+Escape';
  if (!mac && press.altKey && (press.key === 'ArrowLeft' || press.key === 'ArrowRight')) return `Alt+${press.key}`;
  if (!command) return null;
  const letter = letterOf(press);
  if (mac && letter === 'H') return null; // hides the application
  if (press.shiftKey && letter === 'J') return null; // developer tools
  const modifiers = `CmdOrCtrl+${press.altKey ? 'Alt+' : ''}${press.shiftKey ? 'Shift+' : ''}`;
  if (press.shiftKey && press.key === 'Delete') return `${modifiers}Delete`; // deletes the browsing data
  if (press.key === 'F4') return `${modifiers}W`; // the other key that closes a tab
  return letter !== null && TAKEN.test(letter) ? modifiers + letter : null;
}
