import { readEnv } from '../settings/env-file.ts';
import { resolvedSecretMap } from './command-secrets.ts';

/**
 * A secret by its environment name, from wherever the engine would get it: the environment, the profile's `.env`, the
 * profile's command. The last counts once `loadCommandSecrets` has asked it.
 */
export function getSecret(key: string, profile?: string | null): string {
  const sources = [process.env, readEnv(profile), resolvedSecretMap(profile)];
  return sources.map((values) => (Object.hasOwn(values, key) ? values[key] : '')).find((it) => it?.trim()) ?? '';
}

/** Gives an engine process the keys of the profile's command that it would get from nowhere else. */
export function addCommandSecrets(env: NodeJS.ProcessEnv, profile?: string | null): void {
  const own = readEnv(profile);
  for (const [key, value] of Object.entries(resolvedSecretMap(profile))) {
    if (!env[key] && !own[key]?.trim() && !value.includes('\0')) env[key] = value;
  }
}
