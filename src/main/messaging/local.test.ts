import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { profileCommandEnv } from '../dashboard/index.ts';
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

test('a sign-in goes through the profile’s proxy', () => {
  writeFileSync(join(profileHome('work'), 'config.yaml'), 'network: {http_proxy: "http://proxy.example:3128"}\n');
  expect(profileCommandEnv('work').HTTPS_PROXY).toContain('proxy.example:3128');
});
