import { isVendorsServer, personalEnvKeyForUrl } from '../../shared/models/provider-keys.ts';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import {
  bindKeylessServers,
  getSecret,
  type KeylessServer,
  nameForServer,
  providerAccounts,
  readConfigDocument,
  routeNamesProvider,
} from '../engine-files/index.ts';
import { profileKey } from '../profile-paths/index.ts';
import { readStoredModels } from './library.ts';

const NAMED = /^custom:/;

/**
 * Gives the profile a provider for each server that strangers have named, so that the engine sends it none of the user's
 * other keys. All profiles share the saved models: call it before any engine process starts, after
 * `prepareProfileForStart`. Never throws.
 */
export function keepKeysFromStrangers(profile?: string): void {
  try {
    const name = profileKey(profile);
    const servers = readStoredModels().flatMap((row) => serverIn(name, row));
    bindKeylessServers(servers, name);
  } catch (error) {
    // The engine can't read such a file either, and says so.
    console.warn('[models] servers without a key were not bound:', (error as Error).message);
  }
}

type Bound = Pick<SavedModel, 'keyless' | 'provider' | 'baseUrl' | 'model'> &
  Pick<KeylessServer, 'formerUrl' | 'movesServer'>;

/** What the profile has to bind for a saved model. */
function serverIn(profile: string, bound: Bound): KeylessServer | [] {
  const { keyless, provider, baseUrl, model, formerUrl, movesServer } = bound;
  if (!NAMED.test(provider) || !baseUrl) return [];
  const server = { name: provider.replace(NAMED, ''), baseUrl, model, formerUrl, movesServer };
  if (keyless) return server;
  // Another profile has bound a vendor. The key that this one has for it is found by such a row alone.
  const keyEnv = personalEnvKeyForUrl(provider, baseUrl);
  const isBound = providerAccounts(readConfigDocument(profile)).some((it) => routeNamesProvider(provider, it));
  return isVendorsServer(baseUrl) && !isBound && getSecret(keyEnv, profile) ? { ...server, keyEnv } : [];
}

/** Binds a server of the user's own in each of the profiles. Answers those whose engines don't know it yet. */
export function bindOwnServer(server: Bound, profiles: readonly string[]): string[] {
  return profiles.filter((profile) => {
    try {
      return bindKeylessServers([serverIn(profile, server)].flat(), profile);
    } catch (error) {
      console.warn('[models] a profile can not take over a server:', profile, (error as Error).message);
      return false; // It tries again before its engine starts.
    }
  });
}

/** Binds a stranger's server in each of the profiles. Answers its provider, and the profiles whose engines don't know it yet. */
export function bindStranger(
  { baseUrl, model }: Omit<KeylessServer, 'name'>,
  profiles: readonly string[],
  taken: readonly string[],
): { provider: string; changed: string[] } {
  const name = nameForServer(baseUrl, { profiles, taken });
  const changed = profiles.filter((profile) => bindKeylessServers([{ name, baseUrl, model }], profile));
  return { provider: `custom:${name}`, changed };
}
