/** Settings that a profile starts with. A pin writes only where the user has not chosen. */
import { QUORVEL_NEWAPI_BASE_URL_DEFAULT } from '../../../shared/cloud-service.ts';
import { DEEPSEEK_BASE_URL, DEEPSEEK_MODEL } from '../../../shared/models/managed-default.ts';
import { isSameEndpoint, type ModelConfig } from '../../../shared/models/model-route.ts';
import type { YamlSession } from '../../shared-files/index.ts';
import { QUORVEL_TTS_COMMANDS } from './speech-command.ts';

export type Pin = (config: YamlSession) => void;

const QUORVEL_TTS_PROVIDER = 'quorvel-local-zh';
const QUORVEL_STT_PROVIDER = 'local_command';
const QUORVEL_STT_LANGUAGE = 'zh';
const QUORVEL_AGENT_MAX_TURNS = 150;

/** They send the text off the machine. */
const EGRESSING_TTS_PROVIDERS = ['edge', 'openai', 'elevenlabs', 'gemini', 'xai', 'mistral', 'deepinfra'];

/** Hidden from the engine's catalog of models. */
const QUORVEL_EXCLUDED_PROVIDERS = [
  'vusk',
  'openai-api',
  'openai-codex',
  'anthropic',
  'gemini',
  'vertex',
  'bedrock',
  'azure-foundry',
  'xai',
  'xai-oauth',
  'copilot',
  'copilot-acp',
  'huggingface',
  'nvidia',
  'fireworks',
  'novita',
  'openrouter',
  'arcee',
  'gmi',
  'kilocode',
  'opencode-zen',
  'opencode-go',
  'ai-gateway',
  'ollama-cloud',
  'minimax',
  'minimax-oauth',
  'kimi-coding',
];

const unlessSet =
  (key: string, value: string | boolean): Pin =>
  (config) => {
    if ((config.get(key) ?? null) === null) config.set(key, value);
  };

export const pinCloudSttProvider = unlessSet('stt.provider', QUORVEL_STT_PROVIDER);
export const pinSttLanguage = unlessSet('stt.language', QUORVEL_STT_LANGUAGE);
export const pinExcludedProviders = unlessSet('model_catalog.excluded_providers', QUORVEL_EXCLUDED_PROVIDERS.join(','));
// Real booleans: to the engine "false" in quotes is a text, and so true.
export const pinSecretVaultsDisabled = ['bitwarden', 'onepassword'].map((vault) =>
  unlessSet(`secret_sources.${vault}.enabled`, false),
);
export const pinCompressionCostGuard = unlessSet('compression.micro_compact', false);

/** Speech output stays on the machine; a local provider of the user's own is as good for that. */
export function pinLocalTtsProvider(config: YamlSession, platform: NodeJS.Platform = process.platform): void {
  const provider = config.getText('tts.provider')?.trim() ?? '';
  const definition = `tts.providers.${QUORVEL_TTS_PROVIDER}`;
  const isOurs = provider === QUORVEL_TTS_PROVIDER;
  const isOpen = isOurs
    ? !config.getText(`${definition}.command`)?.trim()
    : !provider || EGRESSING_TTS_PROVIDERS.includes(provider);
  const command = QUORVEL_TTS_COMMANDS[platform];
  if (!isOpen || !command) return;
  config.set(`${definition}.type`, 'command');
  config.set(`${definition}.command`, command);
  config.set(`${definition}.output_format`, 'wav');
  config.set('tts.provider', QUORVEL_TTS_PROVIDER);
}

export const pinAgentMaxTurns: Pin = (config) => {
  const value = config.get('agent.max_turns');
  if (typeof value === 'object' && value !== null) return;
  const turns = typeof value === 'boolean' ? 0 : Number(value);
  config.set('agent.max_turns', turns > 0 && turns <= QUORVEL_AGENT_MAX_TURNS ? turns : QUORVEL_AGENT_MAX_TURNS);
};

/** The managed default model takes images, which earlier versions didn't write down. */
export function backfillManagedVisionCapability({ provider, model, baseUrl }: ModelConfig): Pin {
  const endpoints = [DEEPSEEK_BASE_URL, QUORVEL_NEWAPI_BASE_URL_DEFAULT];
  const isManagedDefault =
    provider.trim().toLowerCase() === 'deepseek' &&
    model.trim() === DEEPSEEK_MODEL &&
    endpoints.some((endpoint) => isSameEndpoint(endpoint, baseUrl));
  return (config) => {
    if (isManagedDefault && String(config.get('model.supports_vision') ?? false) === 'false')
      config.set('model.supports_vision', true);
  };
}
