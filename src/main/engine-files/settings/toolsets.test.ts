/*
 * Runs the toolset switches against a `config.yaml` in a test home, checking both what is read
 * back and the text that is left.
 */
import { expect, test } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { getPlatformToolsets, getToolsets, setMessagingPlatformToolsetEnabled, setToolsetEnabled } from './toolsets.ts';

const home = useTestHome();
const off = () => getToolsets('en').flatMap(({ key, enabled }) => (enabled ? [] : key));

test('the first change starts from what was shown as on', () => {
  // There is no file yet, so the edit never runs and the answer is false.
  expect(setToolsetEnabled('web', false)).toBe(false);
  home.write('config.yaml', '# platform_toolsets\n');
  expect(setMessagingPlatformToolsetEnabled('slack', 'file', true)).toBe(true);
  // Slack now has a list of its own, while the desktop, still without one, shows everything as on.
  expect([getPlatformToolsets().slack?.length, off()]).toEqual([12, []]);
  expect(setToolsetEnabled('web', false)).toBe(true);
  expect(off()).toEqual(['web']);
  expect(setToolsetEnabled('a b', true)).toBe(false);
});

test('comments, unknown toolsets and other platforms stay', () => {
  home.write('config.yaml', 'platform_toolsets:\n  cli:\n  - mine # why\n  - file\n  slack: [web] # c\n');
  setToolsetEnabled('file', false);
  setToolsetEnabled('web', true);
  setMessagingPlatformToolsetEnabled('slack', 'web', false);
  // "web" goes in behind "mine", the last name that sorts before it.
  expect(home.read('config.yaml')).toBe('platform_toolsets:\n  cli:\n  - mine # why\n  - web\n  slack: [] # c\n');
});
