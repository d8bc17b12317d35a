/**
 * The providers as the whole system knows them: their addresses and the `.env` keys of their credentials.
 * The main process, the interface and the engine of a checkout read these tables, so each fact stands once.
 */

const ZHIPU = 'https://open.bigmodel.cn/api/paas/v4';
const ZAI = 'https://api.z.ai/api/paas/v4';

/** Where a provider is reached when its route names no address. */
export const PROVIDER_BASE_URLS: Readonly<Record<string, string>> = {
  openai: 'https://api.openai.com/v1',
  openrouter: 'https://openrouter.ai/api/v1',
  'ollama-cloud': 'https://ollama.com/v1',
  aimlapi: 'https://api.aimlapi.com/v1',
  deepseek: 'https://api.deepseek.com/v1',
  groq: 'https://api.groq.com/openai/v1',
  mistral: 'https://api.mistral.ai/v1',
  together: 'https://api.together.xyz/v1',
  fireworks: 'https://api.fireworks.ai/inference/v1',
  atlascloud: 'https://api.atlascloud.ai/v1',
  cerebras: 'https://api.cerebras.ai/v1',
  perplexity: 'https://api.perplexity.ai',
  huggingface: 'https://router.huggingface.co/v1',
  // The engine's own default; the mainland address is "dashscope".
  alibaba: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1',
  xiaomi: 'https://api.xiaomimimo.com/v1',
  zhipu: ZHIPU,
  glm: ZHIPU,
  zai: ZAI,
  'z-ai': ZAI,
  'z.ai': ZAI,
  anthropic: 'https://api.anthropic.com/v1',
  dashscope: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
  lmstudio: 'http://localhost:1234/v1',
  atomicchat: 'http://localhost:1337/v1',
  ollama: 'http://localhost:11434/v1',
  vllm: 'http://localhost:8000/v1',
  llamacpp: 'http://localhost:8080/v1',
};

/** The `.env` key that holds a provider's credential. */
export const PROVIDER_ENV_KEYS: Readonly<Record<string, string>> = {
  openrouter: 'OPENROUTER_API_KEY',
  anthropic: 'ANTHROPIC_API_KEY',
  openai: 'OPENAI_API_KEY',
  'ollama-cloud': 'OLLAMA_API_KEY',
  aimlapi: 'AIMLAPI_API_KEY',
  google: 'GOOGLE_API_KEY',
  xai: 'XAI_API_KEY',
  groq: 'GROQ_API_KEY',
  deepseek: 'DEEPSEEK_API_KEY',
  together: 'TOGETHER_API_KEY',
  fireworks: 'FIREWORKS_API_KEY',
  cerebras: 'CEREBRAS_API_KEY',
  mistral: 'MISTRAL_API_KEY',
  perplexity: 'PERPLEXITY_API_KEY',
  huggingface: 'HF_TOKEN',
  hf: 'HF_TOKEN',
  alibaba: 'DASHSCOPE_API_KEY',
  dashscope: 'DASHSCOPE_API_KEY',
  qwen: 'DASHSCOPE_API_KEY',
  aliyun: 'DASHSCOPE_API_KEY',
  'alibaba-cloud': 'DASHSCOPE_API_KEY',
  'qwen-oauth': 'QWEN_API_KEY',
  minimax: 'MINIMAX_API_KEY',
  glm: 'GLM_API_KEY',
  zhipu: 'GLM_API_KEY',
  zai: 'GLM_API_KEY',
  'z-ai': 'GLM_API_KEY',
  'z.ai': 'GLM_API_KEY',
  kimi: 'KIMI_API_KEY',
  nvidia: 'NVIDIA_API_KEY',
  vusk: 'VUSK_API_KEY',
  'vusk-api': 'VUSK_API_KEY',
  xiaomi: 'XIAOMI_API_KEY',
};

/** The credential that an endpoint wants, by the domain that serves it. The first row that applies holds. */
export const URL_KEY_MAP: readonly (readonly [domain: string, envKey: string])[] = [
  ['openrouter.ai', 'OPENROUTER_API_KEY'],
  ['anthropic.com', 'ANTHROPIC_API_KEY'],
  ['openai.com', 'OPENAI_API_KEY'],
  ['ollama.com', 'OLLAMA_API_KEY'],
  ['aimlapi.com', 'AIMLAPI_API_KEY'],
  ['generativelanguage.googleapis.com', 'GOOGLE_API_KEY'],
  ['x.ai', 'XAI_API_KEY'],
  ['groq.com', 'GROQ_API_KEY'],
  ['deepseek.com', 'DEEPSEEK_API_KEY'],
  ['together.xyz', 'TOGETHER_API_KEY'],
  ['together.ai', 'TOGETHER_API_KEY'],
  ['fireworks.ai', 'FIREWORKS_API_KEY'],
  ['cerebras.ai', 'CEREBRAS_API_KEY'],
  ['atlascloud.ai', 'ATLASCLOUD_API_KEY'],
  ['mistral.ai', 'MISTRAL_API_KEY'],
  ['perplexity.ai', 'PERPLEXITY_API_KEY'],
  ['huggingface.co', 'HF_TOKEN'],
  ['dashscope.aliyuncs.com', 'DASHSCOPE_API_KEY'],
  ['dashscope-intl.aliyuncs.com', 'DASHSCOPE_API_KEY'],
  ['minimax.io', 'MINIMAX_API_KEY'],
  ['minimaxi.com', 'MINIMAX_CN_API_KEY'],
  ['bigmodel.cn', 'GLM_API_KEY'],
  ['z.ai', 'GLM_API_KEY'],
  ['moonshot.ai', 'KIMI_API_KEY'],
  ['moonshot.cn', 'KIMI_API_KEY'],
  ['kimi.com', 'KIMI_API_KEY'],
  ['nvidia.com', 'NVIDIA_API_KEY'],
  ['xiaomimimo.com', 'XIAOMI_API_KEY'],
];

export const OPENAI_COMPAT_PROVIDERS: readonly string[] = [
  'custom',
  'lmstudio',
  'ollama',
  'ollama-cloud',
  'vllm',
  'llamacpp',
  'aimlapi',
  'groq',
  'deepseek',
  'together',
  'fireworks',
  'cerebras',
  'atlascloud',
  'mistral',
];

/** The providers that the engine signs in to by itself, so that they need no key. */
export const OAUTH_LOGIN_PROVIDERS: readonly string[] = [
  'openai-codex',
  'xai-oauth',
  'qwen-oauth',
  'google-gemini-cli',
  'minimax-oauth',
  'vusk',
];

export interface ServerPreset {
  id: string;
  /** "local" for servers on the user's own machine. */
  group: 'local' | 'remote';
  baseUrl: string;
  envKey?: string;
}

/** The OpenAI-compatible servers that the route editor and the set-up screen offer. */
export const LOCAL_PRESETS: readonly ServerPreset[] = [
  ...['lmstudio', 'atomicchat', 'ollama', 'vllm', 'llamacpp'].map((id) => preset(id, 'local')),
  ...['groq', 'deepseek', 'together', 'fireworks', 'cerebras', 'mistral'].map((id) => preset(id, 'remote')),
];

function preset(id: string, group: ServerPreset['group']): ServerPreset {
  return { id, group, baseUrl: PROVIDER_BASE_URLS[id] ?? '', envKey: PROVIDER_ENV_KEYS[id] };
}

export function canonicalProviderBaseUrl(provider: string): string | undefined {
  const id = provider.toLowerCase();
  return Object.hasOwn(PROVIDER_BASE_URLS, id) ? PROVIDER_BASE_URLS[id] : undefined;
}
