import { PROVIDER_BASE_URLS } from '../../shared/models/providers.ts';

/** A provider as the user chooses it. `name` is a key of the texts, or the name itself. */
export interface ProviderCard {
  id: string;
  name: string;
}

/** The providers that the route editor offers first. */
export const PROVIDER_CARDS: readonly ProviderCard[] = [
  { id: 'openrouter', name: 'constants.openrouterName' },
  { id: 'anthropic', name: 'constants.anthropicName' },
  { id: 'openai', name: 'constants.openaiName' },
  { id: 'ollama-cloud', name: 'constants.ollamaCloudName' },
  { id: 'google', name: 'constants.googleName' },
  { id: 'xai', name: 'constants.xaiName' },
  { id: 'xiaomi', name: 'Xiaomi MiMo' },
  { id: 'deepseek', name: 'DeepSeek' },
  { id: 'nvidia', name: 'NVIDIA NIM' },
  { id: 'zai', name: 'Z.ai / GLM' },
  { id: 'minimax', name: 'MiniMax' },
  { id: 'huggingface', name: 'Hugging Face' },
  { id: 'qwen', name: 'Qwen' },
  { id: 'alibaba', name: 'Alibaba DashScope' },
  { id: 'local', name: 'Local / Others' },
];

/** Subscriptions that the engine can sign in to. */
export const OAUTH_PROVIDERS: readonly (ProviderCard & { desc: string })[] = [
  { id: 'qwen-oauth', name: 'Qwen (OAuth)', desc: 'providers.oauth.qwenDesc' },
  { id: 'minimax-oauth', name: 'MiniMax (OAuth)', desc: 'providers.oauth.minimaxDesc' },
];

/** Servers that speak OpenAI's protocol, with the names of those that have no card. */
const COMPATIBLE = {
  openai: '',
  aimlapi: 'AI/ML API',
  mistral: 'Mistral',
  groq: 'Groq',
  deepseek: '',
  together: 'Together AI',
  fireworks: 'Fireworks AI',
  cerebras: 'Cerebras',
  atlascloud: 'Atlas Cloud',
  perplexity: 'Perplexity',
  lmstudio: 'LM Studio',
  atomicchat: 'Atomic Chat',
  ollama: 'Ollama',
  vllm: 'vLLM',
  llamacpp: 'llama.cpp',
};

/** A provider in this table counts as an OpenAI-compatible one. */
export const OPENAI_COMPATIBLE_BASE_URLS: Readonly<Record<string, string>> = Object.fromEntries(
  Object.keys(COMPATIBLE).map((id) => [id, PROVIDER_BASE_URLS[id] ?? '']),
);

/** Where DashScope is reached; the first is the usual one. */
export const DASHSCOPE_ENDPOINTS = ['dashscope', 'alibaba'].map((id) => ({ baseUrl: PROVIDER_BASE_URLS[id] ?? '' }));

const named: readonly ProviderCard[] = [
  ...PROVIDER_CARDS.filter(({ id }) => id !== 'local'),
  ...Object.entries(COMPATIBLE).flatMap(([id, name]) => (name ? [{ id, name }] : [])),
  ...OAUTH_PROVIDERS,
];

/** Every provider that a route can name. */
export const PROVIDERS = {
  options: [
    { value: 'auto', label: 'constants.automatic' },
    ...named.map(({ id, name }) => ({ value: id, label: name })),
    { value: 'custom', label: 'constants.customProvider' },
  ],
  labels: Object.fromEntries(named.map(({ id, name }) => [id, name])) as Readonly<Record<string, string>>,
};
