/*
 * Holds the provider rows as plain data, with small helpers for the parts that repeat. Vendors
 * with a key mostly go through `vendor`, servers on the user's machine through `server`, and the
 * remaining rows are written out as objects; shared flags are spread in from `MAINLAND` and
 * `GENERAL`. The array is built once, when the module loads. provider-keys.ts collects each
 * `envKey` to know the names of model keys, and pairs `id` with `envKey` to recognise a key stored
 * under another name of the same maker, so changing either in a row also changes which stored
 * names are recognised.
 */
import type { ModelProvider } from './model-provider.ts';

/**
 * The model providers: the one table for the page, the main process and the engine. A new one is a row here, and the
 * hint of its key card in the texts.
 */

const keyCard = (name: string, label = `${name}ApiKey`) => ({
  label: `constants.${label}`,
  hint: `constants.${name}Hint`,
});

/** A provider with a key. The texts of its card are called after its id. */
function vendor(id: string, name: string, envKey: string, more: Partial<ModelProvider> = {}): ModelProvider {
  // Turns a hyphenated id into the camel case of the text keys: `minimax-cn` becomes `minimaxCn`,
  // which gives `constants.minimaxCnApiKey` and `constants.minimaxCnHint`. An id without a hyphen
  // stays as it is. `more` is spread last, so a row can replace the card, and then replaces it
  // whole: `zhipu` takes the `glm` texts, and `huggingface` passes a label too, for
  // `constants.hfToken` beside `constants.hfHint`. Rows that share a key with an earlier one, such
  // as `zai` and `alibaba`, are written without this helper, because it would give them a second
  // card for the same key.
  const texts = id.replace(/-(.)/g, (_, letter: string) => letter.toUpperCase());
  return { id, name, envKey, keyCard: keyCard(texts), ...more };
}

const server = (id: string, name: string, port: number): ModelProvider => ({
  id,
  name,
  address: `http://localhost:${port}/v1`,
  offered: true,
  compatible: true,
  preset: 'local',
});

/** A service in mainland China, beside which the vendor may have an international one. */
const MAINLAND = { offered: true, recognisedAs: 'itself', namesAddress: true } as const;
/**
 * The two flags are independent, and this pair is only for rows that want both: `perplexity` and
 * `openai` set `compatible` alone, `ollama-cloud` and `custom` set `generalKeys` alone. Like
 * `MAINLAND`, it needs `as const`, because `ModelProvider` accepts only the literal `true`, and a
 * plain constant would widen to `boolean` and fail the type check. In a row, a property written
 * after the spread wins over one from it, so the position matters once both name the same field.
 * Being offered or a preset isn't included: `deepseek` adds both, `groq` only the preset,
 * `aimlapi` neither.
 */
const GENERAL = { compatible: true, generalKeys: true } as const;

/** In the order of the key cards. Of several rows with the same key, one has the card. */
export const MODEL_PROVIDER_CATALOG: readonly ModelProvider[] = [
  vendor('openrouter', 'constants.openrouterName', 'OPENROUTER_API_KEY', {
    address: 'https://openrouter.ai/api/v1',
    domains: ['openrouter.ai'],
    recognisedAs: 'itself',
    chip: 1,
  }),
  vendor('openai', 'constants.openaiName', 'OPENAI_API_KEY', {
    address: 'https://api.openai.com/v1',
    domains: ['openai.com'],
    recognisedAs: 'itself',
    chip: 3,
    compatible: true,
  }),
  vendor('ollama-cloud', 'constants.ollamaCloudName', 'OLLAMA_API_KEY', {
    address: 'https://ollama.com/v1',
    domains: ['ollama.com'],
    chip: 4,
    generalKeys: true,
  }),
  vendor('aimlapi', 'AI/ML API', 'AIMLAPI_API_KEY', {
    address: 'https://api.aimlapi.com/v1',
    domains: ['aimlapi.com'],
    recognisedAs: 'server',
    ...GENERAL,
  }),
  vendor('anthropic', 'constants.anthropicName', 'ANTHROPIC_API_KEY', {
    address: 'https://api.anthropic.com/v1',
    domains: ['anthropic.com'],
    recognisedAs: 'itself',
    chip: 2,
  }),
  vendor('groq', 'Groq', 'GROQ_API_KEY', {
    address: 'https://api.groq.com/openai/v1',
    domains: ['groq.com'],
    ...GENERAL,
    preset: 'remote',
  }),
  vendor('zhipu', 'constants.zhipuName', 'GLM_API_KEY', {
    otherIds: ['glm'],
    address: 'https://open.bigmodel.cn/api/paas/v4',
    domains: ['bigmodel.cn'],
    ...MAINLAND,
    chip: 10,
    keyCard: keyCard('glm'),
  }),
  {
    id: 'zai',
    otherIds: ['z-ai', 'z.ai'],
    name: 'Z.ai / GLM',
    envKey: 'GLM_API_KEY',
    address: 'https://api.z.ai/api/paas/v4',
    domains: ['z.ai'],
    chip: 11,
    offered: true,
  },
  vendor('kimi', 'Kimi', 'KIMI_API_KEY', {
    engineIds: ['kimi'],
    address: 'https://api.moonshot.cn/v1',
    domains: ['moonshot.cn', 'moonshot.ai', 'kimi.com'],
    ...MAINLAND,
    chip: 12,
  }),
  vendor('dashscope', 'constants.dashscopeName', 'DASHSCOPE_API_KEY', {
    address: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    domains: ['dashscope.aliyuncs.com'],
    ...MAINLAND,
    chip: 16,
  }),
  {
    id: 'alibaba',
    name: 'Alibaba DashScope / Qwen',
    envKey: 'DASHSCOPE_API_KEY',
    address: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1',
    domains: ['dashscope-intl.aliyuncs.com'],
    recognisedAs: 'itself',
    chip: 17,
    offered: true,
  },
  // Which of the two services these mean is a setting of the engine: stored routes may hold them, new ones don't.
  {
    id: 'qwen',
    engineIds: ['qwen', 'aliyun', 'alibaba-cloud'],
    name: 'Qwen',
    address: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1',
    envKey: 'DASHSCOPE_API_KEY',
  },
  vendor('minimax', 'MiniMax', 'MINIMAX_API_KEY', {
    engineIds: ['minimax'],
    address: 'https://api.minimax.io/v1',
    domains: ['minimax.io', 'minimax.com'],
    recognisedAs: 'itself',
    chip: 14,
    offered: true,
  }),
  vendor('minimax-cn', 'constants.minimaxCnName', 'MINIMAX_CN_API_KEY', {
    address: 'https://api.minimaxi.com/v1',
    domains: ['minimaxi.com', 'minimaxi.io'],
    ...MAINLAND,
    chip: 13,
  }),
  { id: 'opencode-zen', envKey: 'OPENCODE_ZEN_API_KEY', idTellsNoKey: true, keyCard: keyCard('opencodeZen') },
  { id: 'opencode-go', envKey: 'OPENCODE_GO_API_KEY', idTellsNoKey: true, keyCard: keyCard('opencodeGo') },
  vendor('huggingface', 'Hugging Face', 'HF_TOKEN', {
    engineIds: ['hf'],
    address: 'https://router.huggingface.co/v1',
    domains: ['huggingface.co'],
    chip: 15,
    keyCard: keyCard('hf', 'hfToken'),
  }),
  vendor('deepseek', 'DeepSeek', 'DEEPSEEK_API_KEY', {
    address: 'https://api.deepseek.com/v1',
    domains: ['deepseek.com'],
    chip: 8,
    offered: true,
    ...GENERAL,
    preset: 'remote',
  }),
  vendor('together', 'Together AI', 'TOGETHER_API_KEY', {
    address: 'https://api.together.xyz/v1',
    domains: ['together.xyz', 'together.ai'],
    ...GENERAL,
    preset: 'remote',
  }),
  vendor('fireworks', 'Fireworks AI', 'FIREWORKS_API_KEY', {
    address: 'https://api.fireworks.ai/inference/v1',
    domains: ['fireworks.ai'],
    ...GENERAL,
    preset: 'remote',
  }),
  vendor('cerebras', 'Cerebras', 'CEREBRAS_API_KEY', {
    address: 'https://api.cerebras.ai/v1',
    domains: ['cerebras.ai'],
    ...GENERAL,
    preset: 'remote',
  }),
  vendor('atlascloud', 'Atlas Cloud', 'ATLASCLOUD_API_KEY', {
    address: 'https://api.atlascloud.ai/v1',
    domains: ['atlascloud.ai'],
    idTellsNoKey: true,
    ...GENERAL,
  }),
  vendor('mistral', 'Mistral', 'MISTRAL_API_KEY', {
    address: 'https://api.mistral.ai/v1',
    domains: ['mistral.ai'],
    ...GENERAL,
    preset: 'remote',
  }),
  vendor('perplexity', 'Perplexity', 'PERPLEXITY_API_KEY', {
    address: 'https://api.perplexity.ai',
    domains: ['perplexity.ai'],
    compatible: true,
    listsNoModels: true,
  }),
  vendor('nvidia', 'NVIDIA NIM', 'NVIDIA_API_KEY', {
    engineIds: ['nvidia'],
    address: 'https://integrate.api.nvidia.com/v1',
    domains: ['nvidia.com'],
    chip: 9,
  }),
  vendor('custom', 'constants.customProvider', 'CUSTOM_API_KEY', {
    idTellsNoKey: true,
    offered: true,
    generalKeys: true,
  }),
  vendor('google', 'constants.googleName', 'GOOGLE_API_KEY', {
    engineIds: ['google'],
    address: 'https://generativelanguage.googleapis.com/v1beta/openai',
    domains: ['generativelanguage.googleapis.com'],
    recognisedAs: 'itself',
    chip: 5,
  }),
  vendor('xai', 'constants.xaiName', 'XAI_API_KEY', {
    engineIds: ['xai'],
    address: 'https://api.x.ai/v1',
    domains: ['x.ai'],
    recognisedAs: 'itself',
    chip: 6,
  }),
  vendor('xiaomi', 'Xiaomi MiMo', 'XIAOMI_API_KEY', {
    address: 'https://api.xiaomimimo.com/v1',
    domains: ['xiaomimimo.com'],
    recognisedAs: 'itself',
    chip: 7,
    offered: true,
  }),

  { ...server('lmstudio', 'LM Studio', 1234), generalKeys: true },
  server('atomicchat', 'Atomic Chat', 1337),
  { ...server('ollama', 'Ollama', 11434), generalKeys: true },
  { ...server('vllm', 'vLLM', 8000), generalKeys: true },
  { ...server('llamacpp', 'llama.cpp', 8080), generalKeys: true },

  {
    id: 'qwen-oauth',
    name: 'Qwen (OAuth)',
    envKey: 'QWEN_API_KEY',
    offered: true,
    signIn: { desc: 'providers.oauth.qwenDesc' },
  },
  {
    id: 'minimax-oauth',
    name: 'MiniMax (OAuth)',
    offered: true,
    signIn: { desc: 'providers.oauth.minimaxDesc', models: ['MiniMax-M2.7', 'MiniMax-M2.7-highspeed'] },
  },
  {
    id: 'openai-codex',
    signIn: {
      models: [
        ...['gpt-5.5', 'gpt-5.4', 'gpt-5.4-mini', 'gpt-5.3-codex', 'gpt-5.3-codex-spark', 'gpt-5.2-codex'],
        ...['gpt-5.1-codex-max', 'gpt-5.1-codex-mini'],
      ],
    },
  },
  {
    id: 'xai-oauth',
    signIn: {
      models: [
        ...['grok-4.3', 'grok-4.20-0309-reasoning', 'grok-4.20-0309-non-reasoning'],
        'grok-4.20-multi-agent-0309',
      ],
    },
  },
  {
    id: 'google-gemini-cli',
    signIn: { models: ['gemini-3.1-pro-preview', 'gemini-3-pro-preview', 'gemini-3-flash-preview'] },
  },
  { id: 'vusk', envKey: 'VUSK_API_KEY', signIn: {} },
  { id: 'vusk-api', envKey: 'VUSK_API_KEY' },
];
