/*
 * Checks which language wins: the device's, the data root's or the default. The module keeps its
 * state between calls, so each `keepLocaleIn` plays a new start that reads the files again.
 */
import { mkdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { getAppLocale, keepLocaleIn, setAppLocale } from './locale.ts';

const home = useTestHome();

test('the device’s language counts in each data root, and a root’s own only before anybody has chosen', () => {
  keepLocaleIn(home.path());
  expect(getAppLocale()).toBe('zh-CN');
  home.write('desktop.json', '{"locale":"en","remoteUrl":"kept"}');
  // Needs no new start: as long as nothing is chosen for the device, the root's file is asked each
  // time.
  expect(getAppLocale()).toBe('en');

  expect(setAppLocale('ja')).toBe('ja');
  expect(getAppLocale()).toBe('ja');
  keepLocaleIn(home.path());
  expect(getAppLocale()).toBe('ja');
  expect(JSON.parse(home.read('desktop.json'))).toEqual({ locale: 'en', remoteUrl: 'kept' });

  setAppLocale('no language');
  expect(getAppLocale()).toBe('no language');
  keepLocaleIn(home.path());
  // The invalid value was written to the device's file, but is refused on reading, so the root's
  // `en` takes over.
  expect(getAppLocale()).toBe('en');
});

test('settings that can’t be read keep nobody from starting', () => {
  mkdirSync(home.path('desktop.json'));
  keepLocaleIn(home.path());
  expect(getAppLocale()).toBe('zh-CN');
});

test('a language chosen in an earlier version stays when a data root without one is opened', () => {
  const device = home.path('device');
  mkdirSync(device);
  home.write('desktop.json', '{"locale":"en"}');
  keepLocaleIn(device);
  home.write('desktop.json', '{}');
  // The first call copied `en` into the device's folder, and this one finds it there although the
  // root has lost it.
  keepLocaleIn(device);
  expect(getAppLocale()).toBe('en');
});
