import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { readEnv } from '../engine-files/index.ts';
import { profileHome } from '../profile-paths/index.ts';
import { updateLocalPlatform } from './local.ts';
import type { StartRunner } from './runner.ts';
import { startWeixinQrLogin } from './weixin-qr.ts';

vi.mock('../gateway/index.ts', async (load) => ({
  ...(await load<typeof import('../gateway/index.ts')>()),
  isGatewayRunning: async () => true,
  isGatewayAtWork: async () => false,
  stopGatewayAndWait: async () => false,
  restartGateway: async () => true,
}));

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

test('whoever shuts a contact out hears when the gateway couldn’t be ended, and goes on with them', async () => {
  const save = (users: string) =>
    updateLocalPlatform(
      'telegram',
      { env: { TELEGRAM_BOT_TOKEN: '1:a', TELEGRAM_ALLOWED_USERS: users }, enabled: true },
      'work',
    );
  await save('1,2');
  await expect(save('1')).rejects.toThrow('gateway-goes-on');
  expect(readEnv('work')).toMatchObject({ TELEGRAM_ALLOWED_USERS: '1' });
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
