import { unlessReadOnly } from '../../shared-files/index.ts';
import { editConfig, getConfigValue } from '../settings/config-file.ts';
import { readEnv, setEnvValue } from '../settings/env-file.ts';

type ApiServerKeySource = 'envProfile' | 'envDefault' | 'configTopLevelProfile' | 'apiServerTokenProfile';

interface ApiServerKey {
  key: string;
  source: ApiServerKeySource;
}

/** The key of the engine's own API server. The two `.env` files come first: the engine reads nothing else. */
export function resolveApiServerKeyWithSource(profile?: string | null): ApiServerKey | undefined {
  const candidates: [ApiServerKeySource, string | null | undefined][] = [
    ['envProfile', readEnv(profile).API_SERVER_KEY],
    ['envDefault', readEnv().API_SERVER_KEY],
    ['configTopLevelProfile', getConfigValue('API_SERVER_KEY', profile)],
    ['apiServerTokenProfile', getConfigValue('api_server.token', profile)],
  ];
  const found = candidates.find(([, key]) => key?.trim());
  return found && { source: found[0], key: found[1]?.trim() ?? '' };
}

export function getApiServerKey(profile?: string | null): string {
  return resolveApiServerKeyWithSource(profile)?.key ?? '';
}

/** Where `.env` is its owner's alone to change, `config.yaml` keeps the key, and gateways are given it at their start. */
export function saveApiServerKey(key: string, profile?: string | null): void {
  if (!unlessReadOnly(() => setEnvValue('API_SERVER_KEY', key, profile)))
    editConfig(profile, (config) => config.set('API_SERVER_KEY', key), { create: true });
}
