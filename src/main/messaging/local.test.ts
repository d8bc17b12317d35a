import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { readEnv } from '../engine-files/index.ts';
import { profileHome } from '../profile-paths/index.ts';
import { updateLocalPlatform } from './local.ts';
import type { StartRunner } from './runner.ts';
import { startWeixinQrLogin } from './weixin-qr.ts';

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

test('the code for an agent that only an SSH host has is fetched as the default one', async () => {
  const start = vi.fn<StartRunner>((_name, _words, _profile, onOutput) => {
    onOutput('{"status":"result","credentials":{}}\n');
    return { closed: Promise.resolve(0), end() {} };
  });
  for (const profile of ['work', 'gardener']) await startWeixinQrLogin(start, undefined, () => {}, profile).promise;
  expect(start.mock.calls.map(([, ...given]) => given.slice(0, 2))).toEqual([
    [[profileHome('work')], 'work'],
    [[home], undefined],
  ]);
});
