import { runEngineCommand } from '../../engine-files/index.ts';
import { parseJson } from '../../shared-files/index.ts';

/** For when the engine has no list to give. */
const OAUTH_PROVIDER_CURATED: Readonly<Record<string, readonly string[]>> = {
  'openai-codex': [
    'gpt-5.5',
    'gpt-5.4',
    'gpt-5.4-mini',
    'gpt-5.3-codex',
    'gpt-5.3-codex-spark',
    'gpt-5.2-codex',
    'gpt-5.1-codex-max',
    'gpt-5.1-codex-mini',
  ],
  'xai-oauth': ['grok-4.3', 'grok-4.20-0309-reasoning', 'grok-4.20-0309-non-reasoning', 'grok-4.20-multi-agent-0309'],
  'google-gemini-cli': ['gemini-3.1-pro-preview', 'gemini-3-pro-preview', 'gemini-3-flash-preview'],
  'minimax-oauth': ['MiniMax-M2.7', 'MiniMax-M2.7-highspeed'],
};

/** The models of one of the providers that the engine signs in to. */
export async function discoverOAuthModels(provider: string, profile: string): Promise<string[]> {
  const { ok, output } = await runEngineCommand(['--profile', profile, 'auth', 'models', provider], {
    timeoutMs: 20_000,
  });
  const listed = ok ? parseJson(output.trim().split('\n').at(-1)) : undefined;
  const live = Array.isArray(listed) ? listed.filter((id) => typeof id === 'string' && id !== '') : [];
  return live.length > 0 ? [...new Set(live)].sort() : [...(OAUTH_PROVIDER_CURATED[provider] ?? [])];
}
