import type { SavedModel } from '../../shared/models/saved-model.ts';
import { bindKeylessServers, type KeylessServer, nameForServer } from '../engine-files/index.ts';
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
    bindKeylessServers(readStoredModels().flatMap(serverOf), profileKey(profile));
  } catch (error) {
    // The engine can't read such a file either, and says so.
    console.warn('[models] servers without a key were not bound:', (error as Error).message);
  }
}

const serverOf = ({ keyless, provider, baseUrl, model }: SavedModel): KeylessServer | [] =>
  keyless && NAMED.test(provider) && baseUrl ? { name: provider.replace(NAMED, ''), baseUrl, model } : [];

/** Binds a server of the user's own in each of the profiles. Answers those whose engines don't know it yet. */
export function bindOwnServer(server: KeylessServer, profiles: readonly string[]): string[] {
  return profiles.filter((profile) => {
    try {
      return bindKeylessServers([server], profile);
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
