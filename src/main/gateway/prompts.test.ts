import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { SecretRequest } from '../../shared/chat/secret-request.ts';
import type { ConnectionMode } from '../../shared/engine/connection.ts';
import { getConnectionConfig, setConnectionConfig } from '../engine-files/index.ts';
import { createPromptHandlers } from './prompts.ts';

const SUDO: SecretRequest = { kind: 'sudo', variable: '', prompt: '' };
const KEY: SecretRequest = { kind: 'secret', variable: 'WEATHER_API_KEY', prompt: ' ' };

// The last two lists are the words to be found and those to be absent. Plain HTTP brings the
// warning for another machine, but not for a loopback address, where a tunnel may begin.
test.each<[string, SecretRequest, ConnectionMode, string, string[], string[]]>([
  ['here', SUDO, 'local', '', ['the local sudo prompt'], ['engine on', 'encrypted']],
  ['over SSH', SUDO, 'ssh', '', ['sudo password of build.example', 'engine on build.example'], ['local', 'encrypted']],
  [
    'in the clear',
    KEY,
    'remote',
    'http://10.0.0.7:8642',
    ['WEATHER_API_KEY', "10.0.0.7 isn't encrypted"],
    ['Password'],
  ],
  ['by TLS', SUDO, 'remote', 'https://far.example/v1', ['engine on far.example'], ['local', "isn't encrypted"]],
  ['through a tunnel of the user’s', KEY, 'remote', 'http://127.0.0.1:9000', ['on 127.0.0.1'], ["isn't encrypted"]],
])('the dialog says where the value goes: %s', async (_, request, mode, remoteUrl, says, saysNot) => {
  const home = mkdtempSync(join(tmpdir(), 'quorvel-prompts-'));
  // Set before the connection is read or stored, so that both happen in the temporary home.
  vi.stubEnv('OSTREL_HOME', home);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  const { ssh, ...config } = getConnectionConfig();
  // The SSH host is set in every row, so its name on the page depends on the mode.
  setConnectionConfig({ ...config, mode, remoteUrl, ssh: { ...ssh, host: 'build.example' } });
  const askPassword = vi.fn(async (_asked: { page: string }) => ' typed ');
  const handlers = createPromptHandlers(
    askPassword,
    () => 'en',
    () => undefined,
  );
  // A blank around a key would make it a wrong one; a password may have it.
  expect(await handlers['prompt-secret'](request)).toBe(request === KEY ? 'typed' : ' typed ');
  // Apostrophes may stand in the page as entities; they are turned back so that words such as
  // "isn't" can be found.
  const page = askPassword.mock.calls[0]?.[0].page.replaceAll('&apos;', "'").replaceAll('&#39;', "'") ?? '';
  for (const words of says) expect(page).toContain(words);
  for (const words of saysNot) expect(page).not.toContain(words);
});
