import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { readEnv } from '../engine-files/index.ts';
import { profileHome } from '../profile-paths/index.ts';
import { updateLocalPlatform } from './local.ts';

const home = mkdtempSync(join(tmpdir(), 'quorvel-messaging-'));
beforeEach(() => {
  vi.stubEnv('OSTREL_HOME', home);
  mkdirSync(profileHome('work'), { recursive: true });
});
afterAll(() => rmSync(home, { recursive: true }));

test('a port on which the gateway could never be proved ours is not saved', async () => {
  const update = { env: { API_SERVER_PORT: '45999' } };
  await expect(updateLocalPlatform('api_server', update, 'work')).rejects.toThrow('api-port-fixed');
  expect(readEnv('work')).toEqual({});
});
