import { expect, test, vi } from 'vitest';
import type { MessagingPlatformUpdate } from '../../shared/messaging/records.ts';
import { runPairing } from './pairing.ts';
import { buildMessagingPlatforms, platformStatesIn, testDesktopMessagingPlatform } from './platform-list.ts';
import type { StartRunner } from './runner.ts';
import { applyMessagingPlatformUpdate } from './update.ts';
import { startWeixinQrLogin } from './weixin-qr.ts';

const printing =
  (...pieces: string[]): StartRunner =>
  (_name, _words, _profile, onOutput) => {
    pieces.forEach(onOutput);
    return { closed: Promise.resolve(1), end() {} };
  };

test('a stored secret is only said to be there', () => {
  const env = { TELEGRAM_BOT_TOKEN: 'hush', TELEGRAM_PROXY: 'http://me:hush@proxy', TELEGRAM_ALLOWED_USERS: '7' };
  const list = buildMessagingPlatforms(env, {}, false);
  expect(JSON.stringify(list)).not.toContain('hush');
  expect(list.platforms[0]?.env_vars.map((it) => [it.is_set, it.value])).toEqual([
    [true, null],
    [true, '7'],
    [true, null],
  ]);
});

test.each([
  [{ platforms: { telegram: { state: 'connected' } } }, 'connected'],
  [{ gateway_state: 'stopped', platforms: { telegram: { state: 'connected' } } }, 'ready'],
  [{ platforms: { telegram: { state: 'retrying', error_message: 'refused' } } }, 'error'],
])('a test passes only on the gateway’s word: %j', (written, state) => {
  const list = buildMessagingPlatforms(
    { TELEGRAM_BOT_TOKEN: 'x' },
    { telegram: true },
    true,
    {},
    platformStatesIn(written),
  );
  expect(testDesktopMessagingPlatform('telegram', list)).toMatchObject({ ok: state === 'connected', state });
});

test.each<[string, MessagingPlatformUpdate]>([
  ['nobody', { enabled: true }],
  ['slack', { env: { SLACK_BOT_TOKEN: 'x', PATH: '/tmp' } }],
  ['slack', { toolsets: { web: true }, env: { SLACK_BOT_TOKEN: 'x\nPATH=/tmp' } }],
  ['slack', { toolsets: { constructor: true } }],
  ['api_server', { enabled: false }],
  ['api_server', { env: { API_SERVER_ENABLED: 'false' } }],
])('nothing is written of an invalid update: %s %j', async (id, update) => {
  const write = vi.fn();
  await expect(
    applyMessagingPlatformUpdate(id, update, { setVariables: write, setEnabled: write, setToolset: write }),
  ).rejects.toThrow();
  expect(write).not.toHaveBeenCalled();
});

test('the sign-in reads whole lines, and its credentials are no event', async () => {
  const heard = vi.fn();
  const runner = printing(
    'noise\n{"status":"fai',
    'led"}\n{"status":"result","credentials":{"token":"t"}}\n{"status":"qr"}',
  );
  expect(await startWeixinQrLogin(runner, '', heard).promise).toEqual({ token: 't' });
  expect(heard.mock.calls).toEqual([[{ status: 'failed' }]]);
  await expect(startWeixinQrLogin(printing(), '', heard).promise).rejects.toThrow('weixin qr login failed (exit 1)');
});

test.each([
  ['\n', 'produced no output'],
  ['{"ok":true}\nTraceback', 'non-JSON output: Traceback'],
  ['log\n{"ok":false,"error":"locked-out"}\n', 'locked-out'],
])('a pairing runner that prints %j', (output, error) =>
  expect(runPairing(printing(output), ['list'])).rejects.toThrow(error),
);
