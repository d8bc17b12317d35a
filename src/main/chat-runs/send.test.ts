import { expect, test, vi } from 'vitest';
import { useTestHome } from '../engine-files/home.fixture.ts';
import { createSendMessage } from './send.ts';
import { sendMessageViaNonGatewayApi } from './transports/api-stream.ts';
import type { ChatStreamCallbacks } from './turn.ts';

const ofHost = vi.hoisted(() => ({ provider: 'custom', model: 'large', baseUrl: 'http://127.0.0.1:8000/v1' }));

vi.mock(import('../engine-state/index.ts'), async (real) => ({
  ...(await real()),
  enginePlace: () => 'ssh' as const,
  isRemoteMode: () => true,
}));
vi.mock('../cloud/index.ts', () => ({ currentOrgRuntimeContext: () => null }));
vi.mock('../gateway/index.ts', () => ({ ensureInitialized() {} }));
vi.mock('../remote/index.ts', () => ({ sshDefaultModel: { read: async () => ofHost } }));
vi.mock('./transports/api-stream.ts', () => ({ sendMessageViaNonGatewayApi: vi.fn() }));

useTestHome();

test('over SSH a chat’s own model is compared with the host’s default, not with this machine’s', async () => {
  const sendMessage = createSendMessage(vi.fn(), vi.fn());
  const turn = {
    message: 'hi',
    profile: 'default',
    history: [],
    attachments: [],
    signal: new AbortController().signal,
  };
  const send = (model: string) => sendMessage({ ...turn, override: { ...ofHost, model } }, {} as ChatStreamCallbacks);
  await send('large');
  await expect(send('small')).rejects.toThrow('session-model-override-requires-dashboard');
  expect(sendMessageViaNonGatewayApi).toHaveBeenCalledOnce();
});
