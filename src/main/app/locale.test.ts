import { expect, test } from 'vitest';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { getAppLocale, setAppLocale } from './locale.ts';

const home = useTestHome();

test('the saved language holds, another value only until the application ends', () => {
  expect(getAppLocale()).toBe('zh-CN');
  home.write('desktop.json', '{"locale":"fr","remoteUrl":"kept"}');
  expect(getAppLocale()).toBe('zh-CN');

  expect(setAppLocale('en')).toBe('en');
  expect(getAppLocale()).toBe('en');
  expect(JSON.parse(home.read('desktop.json'))).toEqual({ locale: 'en', remoteUrl: 'kept' });

  setAppLocale('fr');
  expect(getAppLocale()).toBe('fr');
});
