import { PROVIDERS } from './providers.ts';

/** The tables know more providers than the screens offer. */
const visibleProviderEntries = new Set([
  ...['auto', 'deepseek', 'zai', 'zhipu', 'glm', 'xiaomi', 'minimax', 'minimax-cn', 'minimax-oauth'],
  ...['qwen', 'qwen-oauth', 'alibaba', 'kimi', 'kimi-coding', 'moonshot'],
  ...['custom', 'local', 'lmstudio', 'atomicchat', 'ollama', 'vllm', 'llamacpp'],
]);

const visibleCredentialEntries = new Set([
  ...['GLM_API_KEY', 'KIMI_API_KEY', 'DASHSCOPE_API_KEY', 'MINIMAX_API_KEY', 'MINIMAX_CN_API_KEY'],
  ...['DEEPSEEK_API_KEY', 'CUSTOM_API_KEY', 'XIAOMI_API_KEY'],
]);

export const SUPPORTED_PROVIDER_IDS: ReadonlySet<string> = new Set(PROVIDERS.options.map(({ value }) => value));

export const isVisibleProviderEntry = (provider: string) => visibleProviderEntries.has(provider);

/** A key that is stored can always be seen and taken away. */
export function isVisibleCredentialEntry(variable: string, saved = ''): boolean {
  return visibleCredentialEntries.has(variable) || saved.trim() !== '';
}

/** A key of the texts, or what is to be shown as it stands. */
export function providerLabelKey(provider: string): string {
  return PROVIDERS.options.find(({ value }) => value === provider)?.label ?? provider;
}
