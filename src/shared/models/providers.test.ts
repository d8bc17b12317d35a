import { expect, test } from 'vitest';
import { canonicalProviderBaseUrl, PROVIDER_ENV_KEYS, URL_KEY_MAP } from './providers.ts';

// Stored routes and the engine rely on these.
test.each([
  ['aimlapi', 'https://api.aimlapi.com/v1', 'AIMLAPI_API_KEY'],
  ['alibaba', 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1', 'DASHSCOPE_API_KEY'],
  ['alibaba-cloud aliyun qwen', '', 'DASHSCOPE_API_KEY'],
  ['anthropic', 'https://api.anthropic.com/v1', 'ANTHROPIC_API_KEY'],
  ['atlascloud', 'https://api.atlascloud.ai/v1', ''],
  ['atomicchat', 'http://localhost:1337/v1', ''],
  ['cerebras', 'https://api.cerebras.ai/v1', 'CEREBRAS_API_KEY'],
  ['dashscope', 'https://dashscope.aliyuncs.com/compatible-mode/v1', 'DASHSCOPE_API_KEY'],
  ['deepseek', 'https://api.deepseek.com/v1', 'DEEPSEEK_API_KEY'],
  ['fireworks', 'https://api.fireworks.ai/inference/v1', 'FIREWORKS_API_KEY'],
  ['glm zhipu', 'https://open.bigmodel.cn/api/paas/v4', 'GLM_API_KEY'],
  ['google', '', 'GOOGLE_API_KEY'],
  ['groq', 'https://api.groq.com/openai/v1', 'GROQ_API_KEY'],
  ['hf', '', 'HF_TOKEN'],
  ['huggingface', 'https://router.huggingface.co/v1', 'HF_TOKEN'],
  ['kimi', '', 'KIMI_API_KEY'],
  ['llamacpp', 'http://localhost:8080/v1', ''],
  ['lmstudio', 'http://localhost:1234/v1', ''],
  ['minimax', '', 'MINIMAX_API_KEY'],
  ['minimax-cn', 'https://api.minimaxi.com/v1', 'MINIMAX_CN_API_KEY'],
  ['mistral', 'https://api.mistral.ai/v1', 'MISTRAL_API_KEY'],
  ['nvidia', '', 'NVIDIA_API_KEY'],
  ['ollama', 'http://localhost:11434/v1', ''],
  ['ollama-cloud', 'https://ollama.com/v1', 'OLLAMA_API_KEY'],
  ['openai', 'https://api.openai.com/v1', 'OPENAI_API_KEY'],
  ['openrouter', 'https://openrouter.ai/api/v1', 'OPENROUTER_API_KEY'],
  ['perplexity', 'https://api.perplexity.ai', 'PERPLEXITY_API_KEY'],
  ['qwen-oauth', '', 'QWEN_API_KEY'],
  ['together', 'https://api.together.xyz/v1', 'TOGETHER_API_KEY'],
  ['vllm', 'http://localhost:8000/v1', ''],
  ['vusk vusk-api', '', 'VUSK_API_KEY'],
  ['xai', '', 'XAI_API_KEY'],
  ['xiaomi', 'https://api.xiaomimimo.com/v1', 'XIAOMI_API_KEY'],
  ['z-ai z.ai zai', 'https://api.z.ai/api/paas/v4', 'GLM_API_KEY'],
])('a route by the id %s is at "%s", with the key "%s"', (ids, address, key) => {
  for (const id of ids.split(' '))
    expect([canonicalProviderBaseUrl(id) ?? '', PROVIDER_ENV_KEYS[id] ?? '']).toEqual([address, key]);
});

test('a domain belongs to one key', () => {
  const domains = URL_KEY_MAP.map(([domain]) => domain);
  const under = (one: string) => domains.filter((other) => `.${one}`.endsWith(`.${other}`));
  expect(domains.filter((one) => under(one).length > 1)).toEqual([]);
});
