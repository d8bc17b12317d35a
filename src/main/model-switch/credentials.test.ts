import { expect, test } from 'vitest';
import { getModelConfig, readConfigDocument, readEnv, setEnvValue } from '../engine-files/index.ts';
import { useTestProfile } from '../models/profile.fixture.ts';
import { followDeepSeekKey, savePersonalProvider } from './credentials.ts';

const home = useTestProfile();
const RELAY = 'https://relay.example/v1';

test.each([
  ['the relay', RELAY, ['https://api.deepseek.com/v1', RELAY]],
  ["the user's own proxy", 'https://proxy.example/v1', ['https://proxy.example/v1', 'https://proxy.example/v1']],
])('a DeepSeek key comes and goes while the default is at %s', (_, baseUrl, expected) => {
  home.write('.env', `QUORVEL_IDENTITY_URL=https://id.example\nQUORVEL_NEWAPI_BASE_URL=${RELAY}\n`);
  home.write('config.yaml', `model: {provider: deepseek, default: m, base_url: "${baseUrl}"}\n`);
  const after = ['sk-mine', ''].map((key) => {
    setEnvValue('DEEPSEEK_API_KEY', key);
    followDeepSeekKey(key !== '', 'default');
    return getModelConfig().baseUrl;
  });
  expect(after).toEqual(expected);
});

test('a provider is saved with its key, or not at all', () => {
  home.write('config.yaml', '# mine\n');
  const input = { provider: 'acme', baseUrl: 'https://llm.acme.example/v1', model: 'm' };
  expect(() => savePersonalProvider({ ...input, key: 'a\0b' }, 'default')).toThrow('自配 Key 保存失败');
  expect(readConfigDocument()).toEqual({});
  expect(savePersonalProvider({ ...input, key: 'secret' }, 'default')).toBe('custom:acme');
  expect(readEnv()).toEqual({ ACME_API_KEY: 'secret' });
});
