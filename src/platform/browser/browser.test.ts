/*
 * Checks the decisions around an installed browser: where it is looked for, whether it is recent
 * enough, whether its window belongs on X, which preferences change and which interface files are
 * served. Platform, environment and file lookup are passed in where they matter, so the cases for
 * each system run on any machine.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { belongsOnX } from './display.ts';
import { browserPlaces, isRecent } from './find.ts';
import { readInterfaceFile } from './origin.ts';
import { adjustPreferences } from './preferences.ts';

// The relative "bin" and the empty entry of PATH are skipped. Each name is tried in all folders
// before the next name has its turn.
test.each<[NodeJS.Platform, Record<string, string>, string[]]>([
  [
    'linux',
    { PATH: '/usr/bin:bin::/opt/b' },
    ['/usr/bin/chromium', '/opt/b/chromium', '/usr/bin/google-chrome-stable'],
  ],
  [
    'darwin',
    { HOME: '/Users/a' },
    [
      '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
      '/Users/a/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    ],
  ],
  ['win32', { LOCALAPPDATA: 'C:\\a' }, ['C:\\a\\Google\\Chrome\\Application\\chrome.exe']],
])('on %s the browser is looked for where it belongs', (platform, env, first) => {
  // Only the start of the list is compared, so further places may follow.
  expect(browserPlaces(platform, env).slice(0, first.length)).toEqual(first);
});

// The names are those beside the program. One newer version folder outweighs an old one, and where
// no version is seen the browser passes.
test.each([
  [['109.0.5414.120', 'chrome.exe'], false],
  [['109.0.5414.120', '141.0.7390.54', 'new_chrome.exe'], true],
  [['chrome.exe', 'SetupMetrics'], true],
])('a browser for Windows beside %j is recent: %s', (names, expected) => expect(isRecent(names)).toBe(expected));

test.each<[string, Record<string, string>, boolean]>([
  ['fcitx on Wayland', {}, true],
  ['ibus on Wayland', { GTK_IM_MODULE: 'ibus' }, true],
  ['an input method of Wayland’s own', { GTK_IM_MODULE: 'wayland' }, false],
  ['a session that only tells X programs of it', { GTK_IM_MODULE: '', XMODIFIERS: '@im=ibus' }, false],
  ['no Wayland', { WAYLAND_DISPLAY: '' }, false],
  ['no X server', { DISPLAY: ':5' }, false],
  ['an X server elsewhere', { DISPLAY: 'localhost:10.0' }, false],
])('whether the window belongs on X: %s', (_, env, expected) => {
  // Each case changes a session that would belong on X; an empty string takes a variable away.
  const session = { WAYLAND_DISPLAY: 'wayland-0', GTK_IM_MODULE: 'fcitx', DISPLAY: ':1', ...env };
  // Only the socket of display 1 exists, so ":5" finds no server, and a display with a host name
  // isn't local.
  expect(belongsOnX('linux', session, (path) => path === '/tmp/.X11-unix/X1')).toBe(expected);
});

test('the browser’s settings are changed only where they must be', () => {
  // The damaged entry has to be replaced by an object, while the placement that is already there
  // wins over the one offered.
  const settings = { browser: { app_window_placement: { ours: { left: 5 } } }, translate: 'damaged', mine: 1 };
  expect(adjustPreferences(settings, 'ours', { left: 80 })).toBe(true);
  expect(settings).toMatchObject({
    browser: { app_window_placement: { ours: { left: 5 } } },
    translate: { enabled: false },
    credentials_enable_service: false,
    mine: 1,
  });
  // The second pass finds nothing left to change and says so.
  expect(adjustPreferences(settings, 'ours', { left: 80 })).toBe(false);
});

test('no path leads out of the interface’s folder', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-files-'));
  // A neighbour whose path begins with the folder's own: comparing the bare prefix would let it
  // through.
  writeFileSync(`${folder}-secret`, 'x');
  writeFileSync(join(folder, 'a b.js'), 'x');
  const name = folder.split('/').at(-1);
  expect(await readInterfaceFile(folder, '/a%20b.js')).toMatchObject({ type: 'text/javascript; charset=utf-8' });
  // Encoded slashes and dots, a malformed escape, the folder itself and a null byte all have to
  // give null, not a rejection.
  for (const path of [`/..%2f${name}-secret`, `/%2e%2e/${name}-secret`, '/..%2f..%2fetc/passwd', '/%', '/', '/a%00b']) {
    expect(await readInterfaceFile(folder, path), path).toBe(null);
  }
  rmSync(folder, { recursive: true });
  rmSync(`${folder}-secret`);
});
