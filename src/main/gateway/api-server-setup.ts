import { randomUUID } from 'node:crypto';
import { changeConfig, getApiServerKey, saveApiServerKey } from '../engine-files/index.ts';
import { editYamlNode } from '../shared-files/index.ts';
import { getProfilePort } from './ports.ts';

/** Gives the profile's `config.yaml` a block for the engine's API server, unless it speaks of one already. */
export function ensureApiServerConfig(profile?: string): void {
  try {
    changeConfig(profile, (text) => {
      if (text === undefined || /api_server/i.test(text)) return undefined;
      const block = { enabled: true, extra: { port: getProfilePort(profile), host: '127.0.0.1' } };
      return editYamlNode(text, ['platforms', 'api_server'], block);
    });
  } catch (error) {
    // The gateway takes its port from the environment as well, and the user's file stays as it is.
    console.warn('[gateway] the API server was not written into the configuration:', (error as Error).message);
  }
}

/** Without a key, every program and every web page on this machine could use the engine's API. */
export function ensureApiServerKey(profile?: string): string {
  const present = getApiServerKey(profile);
  if (present) return present;
  const key = `desk-${randomUUID()}`;
  saveApiServerKey(key, profile);
  return key;
}
