import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { getConfigValue, readConfigDocument } from '../settings/config-file.ts';
import { customEndpointKeyResolvable, getModelConfig, getModelContextLengthOverride } from './model-config.ts';
import { type NewModelConfig, setModelConfig } from './set-model-config.ts';

const home = useTestHome();
const config = (text: string) => home.write('config.yaml', text);

const ROUTE = `model:
  provider: deepseek
  default: chat # mine
  base_url: https://api.deepseek.com/v1
  context_length: 9000
  desktop_context_window_owner: x
  api_mode: chat_completions
  supports_vision: TRUE
  desktop_managed_default_proof: proof
`;

test('a profile without a file has no model, and gets one', () => {
  expect(getModelConfig()).toEqual({ provider: 'auto', model: '', baseUrl: '' });
  expect(existsSync(home.path('config.yaml'))).toBe(false);
  setModelConfig({ provider: 'deepseek', model: 'chat', baseUrl: '' }, 'work');
  expect(getModelConfig('work')).toEqual({
    provider: 'deepseek',
    model: 'chat',
    baseUrl: 'https://api.deepseek.com/v1',
  });
  expect(getModelConfig().model).toBe('');
});

test('the same route again changes nothing', () => {
  config(ROUTE);
  setModelConfig({ provider: 'deepseek', model: 'chat', baseUrl: '' });
  expect(home.read('config.yaml')).toBe(ROUTE);
  expect(getModelConfig()).toMatchObject({
    apiMode: 'chat_completions',
    supportsVision: true,
    managedDefaultProof: 'proof',
  });
});

test('another model loses what belonged to the old one', () => {
  config(ROUTE);
  setModelConfig({ provider: 'deepseek', model: 'reasoner', baseUrl: '' });
  expect(home.read('config.yaml')).toBe(`model:
  provider: deepseek
  default: "reasoner" # mine
  base_url: https://api.deepseek.com/v1
  api_mode: chat_completions
  supports_vision: TRUE
`);
});

test.each<[name: string, rest: Partial<NewModelConfig>, expected: object]>([
  [
    'null takes away',
    { contextLength: null, apiMode: null, supportsVision: null, managedDefaultProof: null },
    { window: null },
  ],
  [
    'values are written',
    { contextLength: 5000.7, apiMode: ' anthropic_messages ', supportsVision: false, managedDefaultProof: 'other' },
    { window: 5000, apiMode: 'anthropic_messages', supportsVision: false, managedDefaultProof: 'other' },
  ],
  [
    'a length of zero is none',
    { contextLength: 0 },
    { window: null, apiMode: 'chat_completions', supportsVision: true, managedDefaultProof: 'proof' },
  ],
])('the optional fields: %s', (_, rest, { window, ...fields }: { window?: number | null }) => {
  config(ROUTE);
  setModelConfig({ provider: 'deepseek', model: 'chat', baseUrl: '', ...rest });
  const route = { provider: 'deepseek', model: 'chat', baseUrl: 'https://api.deepseek.com/v1' };
  expect(getModelConfig()).toEqual({ ...route, ...fields });
  expect(getModelContextLengthOverride(undefined, route)?.contextLength ?? null).toBe(window);
  expect(home.read('config.yaml')).not.toContain('desktop_context_window_owner');
});

test("the user's choice is not overruled, and answers stream", () => {
  config(
    'smart_model_routing:\n  # c\n  enabled: true\ndisplay: {streaming: no}\ntts:\n  streaming: false\nmodel: old\n',
  );
  setModelConfig({ provider: 'openrouter', model: 'm', baseUrl: '' });
  expect(home.read('config.yaml')).toBe(
    'smart_model_routing:\n  # c\n  enabled: false\ndisplay: {streaming: true}\ntts:\n  streaming: false\n' +
      'model:\n  provider: openrouter\n  default: m\n  base_url: https://openrouter.ai/api/v1\n',
  );
});

test('a custom endpoint gets its key when the engine would not find it', () => {
  home.write('.env', 'GROQ_API_KEY=gsk\nCUSTOM_API_KEY=other\n');
  const apiKey = () => /api_key: (.*)/.exec(home.read('config.yaml'))?.[1];
  setModelConfig({ provider: 'custom', model: 'm', baseUrl: 'https://api.groq.com/openai/v1' });
  expect(apiKey()).toBe('gsk');
  setModelConfig({ provider: 'custom', model: 'm', baseUrl: 'https://llm.example/v1' });
  expect(apiKey()).toBeUndefined();
});

test.each(['*rows', '[*row]'])(
  'a key beside the default goes back to its server, also one that is listed as %s',
  (listed) => {
    const at = 'https://llm.example/v1';
    config(`rows: &rows [&row {name: Lab, base_url: "${at}"}]
model: {provider: "custom:lab", default: a, base_url: "${at}", api_key: mine}
custom_providers: ${listed}
`);
    setModelConfig({ provider: 'deepseek', model: 'b', baseUrl: '' });
    expect(readConfigDocument().custom_providers).toEqual([{ name: 'Lab', base_url: at, api_key: 'mine' }]);
  },
);

test("the user's own key stays with its server", () => {
  config('model: {provider: custom, default: a, base_url: "https://llm.example/v1", api_key: mine}\n');
  setModelConfig({ provider: 'custom', model: 'b', baseUrl: 'https://llm.example/v1/' });
  expect(home.read('config.yaml')).toContain('api_key: mine');
  setModelConfig({ provider: 'custom', model: 'b', baseUrl: 'https://other.example/v1' });
  expect(home.read('config.yaml')).not.toContain('mine');
});

test('a configuration that does not parse stays as it is', () => {
  config('model: {a: 1\nb: [');
  expect(() => setModelConfig({ provider: 'openai', model: 'm', baseUrl: '' })).toThrow(
    '配置 YAML 无法解析，原件已保留',
  );
  expect(home.read('config.yaml')).toBe('model: {a: 1\nb: [');
  expect(getModelConfig().provider).toBe('auto');
});

test('which endpoints find a key under a general name', () => {
  home.write('.env', 'GROQ_API_KEY=gsk\n');
  expect(customEndpointKeyResolvable(' Custom ', 'https://api.groq.com/openai/v1')).toBe(true);
  expect(customEndpointKeyResolvable('custom', 'https://api.mistral.ai/v1')).toBe(false);
  expect(customEndpointKeyResolvable('custom:groq', 'https://api.groq.com/openai/v1')).toBe(false);
});

test('an inherited key or API mode does not go to the new vendor, and no platform is switched to streaming', () => {
  config(`base: &base {api_key: old, api_mode: anthropic_messages}
platforms: {chat: {streaming: false}}
model:
  <<: *base
  provider: anthropic
  default: a
`);
  setModelConfig({ provider: 'openai', model: 'b', baseUrl: '', apiMode: '' });
  expect(getModelConfig()).toEqual({ provider: 'openai', model: 'b', baseUrl: 'https://api.openai.com/v1' });
  const read = ['model.api_key', 'base.api_key', 'platforms.chat.streaming'].map((key) => getConfigValue(key));
  expect(read).toEqual([null, 'old', 'false']);
});
