/*
 * Plays scripted sudo answers against the access object, then fetches passwords through a real
 * bridge. Neither test runs sudo itself. The second runs the askpass script as a child process, so
 * it needs `curl` and a Unix socket.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test, vi } from 'vitest';
import { openPasswordBridge } from './bridge.ts';
import { createAdministratorAccess } from './index.ts';

test.each([
  ['none is needed', ['accepted'], 'unused', { cancelled: false, ok: true }],
  ['there is no sudo', ['no-sudo'], 'unused', { cancelled: false, ok: false }],
  ['the user cancels', ['refused'], null, { cancelled: true, ok: false }],
  ['a wrong one', ['refused', 'refused'], 'wrong', { cancelled: false, ok: false }],
  ['the right one', ['refused', 'accepted'], 'right', { cancelled: false, ok: true }],
] as const)('the administrator’s password: %s', async (_, answers, given, expected) => {
  const sudo = [...answers];
  const ask = vi.fn(async () => given);
  const accepts = vi.fn(async () => sudo.shift() ?? 'refused');
  const access = createAdministratorAccess(ask, accepts);
  expect(await access.precacheSudoCredentials()).toMatchObject(expected);
  expect(ask).toHaveBeenCalledTimes(given === 'unused' ? 0 : 1);
  // Two answers mean that a password was tried: the first check passes none, the last the given
  // one.
  if (answers.length > 1) expect(accepts).toHaveBeenLastCalledWith(given);
});

test('sudo gets the password through a socket, and nothing of it is left', async () => {
  const answers = ['pass word', null];
  const bridge = await openPasswordBridge(async () => answers.shift() ?? null);
  const ask = () => promisify(execFile)(`${bridge.env.SUDO_ASKPASS}`);
  expect((await ask()).stdout).toBe('pass word\n');
  // The null becomes status 403, on which `curl -f` exits with an error.
  await expect(ask()).rejects.toThrow();
  await bridge.cleanup();
  // Cleanup removed the script with its folder, so it can't even start.
  await expect(ask()).rejects.toThrow('ENOENT');
});
