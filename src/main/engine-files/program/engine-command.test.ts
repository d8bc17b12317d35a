import { expect, test } from 'vitest';
import { offlineToolPaths } from './engine-command.ts';

test.each([
  ['linux', 'offline', '/home/me/.ostrel', '/home/me/.ostrel/office-tools/bin'],
  ['win32', 'offline', 'C:\\o', 'C:\\o\\office-tools\\libreoffice\\program'],
  ['darwin', 'offline', '/o', undefined],
  ['linux', 'online', '/o', undefined],
] as const)('the tools that a build for %s (%s) brings along', (platform, distribution, home, first) => {
  expect(offlineToolPaths(home, platform, distribution)[0]).toBe(first);
});
