/*
 * Checks that a command the system refuses to start resolves as a failure instead of rejecting,
 * and which tool folder comes first per platform.
 */
import { expect, test, vi } from 'vitest';
import { offlineToolPaths, runEngineCommand } from './engine-command.ts';

vi.mock('../../profile-paths/engine-paths.ts', () => ({
  enginePaths: { OSTREL_HOME: '/nowhere', OSTREL_PYTHON: process.execPath, OSTREL_SCRIPT: '-v' },
}));

test('a text that no command line holds is a failure with a code', async () => {
  // The explicit `env` keeps `engineEnvironment` from running, whose search path needs an
  // `OSTREL_VENV` that the mock doesn't have.
  const { ok, error } = await runEngineCommand(['x'.repeat(3_000_000)], { timeoutMs: 1000, env: {} });
  expect([ok, error]).toEqual([false, 'command-too-long']);
});

test.each([
  ['linux', 'offline', '/home/me/.ostrel', '/home/me/.ostrel/office-tools/bin'],
  ['win32', 'offline', 'C:\\o', 'C:\\o\\office-tools\\libreoffice\\program'],
  ['darwin', 'offline', '/o', undefined],
  ['linux', 'online', '/o', undefined],
] as const)('the tools that a build for %s (%s) brings along', (platform, distribution, home, first) => {
  // An empty list has no first entry, hence `undefined` for the last two rows.
  expect(offlineToolPaths(home, platform, distribution)[0]).toBe(first);
});
