import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { useTestHome } from '../home.fixture.ts';
import { customEndpointKeyResolvable, getModelConfig, getModelContextLengthOverride } from './model-config.ts';
import { setModelConfig } from './set-model-config.ts';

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
  setModelConfig('deepseek', 'chat', '', 'work');
  expect(getModelConfig('work')).toEqual({
    provider: 'deepseek',
    model: 'chat',
    baseUrl: 'https://api.deepseek.com/v1',
  });
  expect(getModelConfig().model).toBe('');
});

test('the same route again changes nothing', () => {
  config(ROUTE);
  setModelConfig('deepseek', 'chat', '');
  expect(home.read('config.yaml')).toBe(ROUTE);
  expect(getModelConfig()).toMatchObject({
    apiMode: 'chat_completions',
    supportsVision: true,
    managedDefaultProof: 'proof',
  });
});

test('another model loses what belonged to the old one', () => {
  config(ROUTE);
  setModelConfig('deepseek', 'reasoner', '');
  expect(home.read('config.yaml')).toBe(`model:
  provider: deepseek
  default: "reasoner" # mine
  base_url: https://api.deepseek.com/v1
  api_mode: chat_completions
  supports_vision: TRUE
`);
});

test.each<
  [
    name: string,
    rest: Parameters<typeof setModelConfig> extends [string, string, string, ...infer Rest] ? Rest : never,
    expected: object,
  ]
>([
  ['null takes away', [undefined, null, null, null, null], { window: null }],
  [
    'values are written',
    [undefined, 5000.7, ' anthropic_messages ', false, 'other'],
    {
      window: 5000,
      apiMode: 'anthropic_messages',
      supportsVision: false,
      managedDefaultProof: 'other',
    },
  ],
  [
    'a length of zero is none',
    [undefined, 0],
    { window: null, apiMode: 'chat_completions', supportsVision: true, managedDefaultProof: 'proof' },
  ],
])('the optional arguments: %s', (_, rest, { window, ...fields }: { window?: number | null }) => {
  config(ROUTE);
  setModelConfig('deepseek', 'chat', '', ...rest);
  const route = { provider: 'deepseek', model: 'chat', baseUrl: 'https://api.deepseek.com/v1' };
  expect(getModelConfig()).toEqual({ ...route, ...fields });
  expect(getModelContextLengthOverride(undefined, route)?.contextLength ?? null).toBe(window);
  expect(home.read('config.yaml')).not.toContain('desktop_context_window_owner');
});

test("the user's choice is not overruled, and answers stream", () => {
  config(
    'smart_model_routing:\n  # c\n  enabled: true\ndisplay: {streaming: no}\ntts:\n  streaming: false\nmodel: old\n',
  );
  setModelConfig('openrouter', 'm', '');
  expect(home.read('config.yaml')).toBe(
    'smart_model_routing:\n  # c\n  enabled: false\ndisplay: {streaming: true}\ntts:\n  streaming: false\n' +
      'model:\n  provider: openrouter\n  default: m\n  base_url: https://openrouter.ai/api/v1\n',
  );
});

test('a custom endpoint gets its key when the engine would not find it', () => {
  home.write('.env', 'GROQ_API_KEY=gsk\nCUSTOM_API_KEY=other\n');
  const apiKey = () => /api_key: (.*)/.exec(home.read('config.yaml'))?.[1];
  setModelConfig('custom', 'm', 'https://api.groq.com/openai/v1');
  expect(apiKey()).toBe('gsk');
  setModelConfig('custom', 'm', 'https://llm.example/v1');
  expect(apiKey()).toBeUndefined();
});

test("the user's own key stays with its server", () => {
  config('model: {provider: custom, default: a, base_url: "https://llm.example/v1", api_key: mine}\n');
  setModelConfig('custom', 'b', 'https://llm.example/v1/');
  expect(home.read('config.yaml')).toContain('api_key: mine');
  setModelConfig('custom', 'b', 'https://other.example/v1');
  expect(home.read('config.yaml')).not.toContain('mine');
});

test('a configuration that does not parse stays as it is', () => {
  config('model: {a: 1\nb: [');
  expect(() => setModelConfig('openai', 'm', '')).toThrow('配置 YAML 无法解析，原件已保留');
  expect(home.read('config.yaml')).toBe('model: {a: 1\nb: [');
  expect(getModelConfig().provider).toBe('auto');
});

test('which endpoints find a key under a general name', () => {
  home.write('.env', 'GROQ_API_KEY=gsk\n');
  expect(customEndpointKeyResolvable(' Custom ', 'https://api.groq.com/openai/v1')).toBe(true);
  expect(customEndpointKeyResolvable('custom', 'https://api.mistral.ai/v1')).toBe(false);
  expect(customEndpointKeyResolvable('custom:groq', 'https://api.groq.com/openai/v1')).toBe(false);
});
