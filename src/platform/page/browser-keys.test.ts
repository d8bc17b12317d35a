/*
 * Checks `browserKey` against two tables: combinations that it names because a browser would take
 * them, and others for which it gives null. `press` builds the key events from short texts.
 */
import { expect, test } from 'vitest';
import { browserKey } from './browser-keys.ts';

function press(text: string) {
  const parts = text.split('+');
  // `key@code` is for layouts where the typed sign and the key's place differ: 'Ctrl+т@N' gives
  // key 'т' and code 'KeyN'. Without '@' both come from the same text. `pop` leaves only the
  // modifiers in `parts`.
  const [key = '', code = key] = (parts.pop() ?? '').split('@');
  const held = (name: string) => parts.includes(name);
  return {
    key: /^[A-Z]$/.test(key) && !held('Shift') ? key.toLowerCase() : key,
    code: /^[A-Z]$/.test(code) ? `Key${code}` : /^\d$/.test(code) ? `Digit${code}` : code,
    ctrlKey: held('Ctrl'),
    metaKey: held('Meta'),
    altKey: held('Alt'),
    shiftKey: held('Shift'),
  };
}

test.each([
  ['linux', 'Ctrl+N', 'CmdOrCtrl+N'],
  ['linux', 'Ctrl+Shift+N', 'CmdOrCtrl+Shift+N'],
  ['linux', 'Ctrl+т@N', 'CmdOrCtrl+N'], // Cyrillic layout
  ['linux', "Ctrl+'@W", 'CmdOrCtrl+W'], // Hebrew layout
  ['linux', 'Ctrl+K@V', 'CmdOrCtrl+K'], // another Latin layout
  ['linux', 'Ctrl+W', 'CmdOrCtrl+W'],
  ['win32', 'Ctrl+F4', 'CmdOrCtrl+W'],
  ['linux', 'Ctrl+1', 'CmdOrCtrl+1'],
  ['linux', 'Ctrl+Shift+Delete', 'CmdOrCtrl+Shift+Delete'],
  ['linux', 'Alt+ArrowLeft', 'Alt+ArrowLeft'],
  ['linux', 'F5', 'F5'],
  ['linux', 'BrowserRefresh', 'BrowserRefresh'],
  ['darwin', 'Meta+K', 'CmdOrCtrl+K'],
])('on %s %s is the browser’s %s', (platform, pressed, name) => {
  expect(browserKey(press(pressed), platform)).toBe(name);
});

test.each([
  ['linux', 'N'],
  ['linux', 'Ctrl+C'],
  ['linux', 'Ctrl+0'], // zoom
  ['linux', 'Ctrl+=@Equal'],
  ['linux', 'Ctrl+-@Minus'],
  ['linux', 'Ctrl+,@W'], // opens the settings
  ['linux', 'Ctrl+Backspace'],
  ['linux', 'Ctrl+ArrowLeft'],
  ['linux', 'Ctrl+Enter'],
  ['linux', 'Ctrl+Shift+J'], // developer tools
  ['linux', 'F11'],
  ['linux', 'Delete'],
  ['darwin', 'Ctrl+N'], // next line
  ['darwin', 'Meta+H'],
  ['darwin', 'Alt+ArrowLeft'], // previous word
])('on %s %s stays what it is', (platform, pressed) => {
  expect(browserKey(press(pressed), platform)).toBe(null);
});
