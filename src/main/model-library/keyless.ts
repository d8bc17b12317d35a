import type { SavedModel } from '../../shared/models/saved-model.ts';
import { bindKeylessServers, type KeylessServer, nameForKeylessServer } from '../engine-files/index.ts';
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

/** Binds a stranger's server in each of the profiles. Answers its provider, and the profiles whose engines don't know it yet. */
export function bindStranger(
  { baseUrl, model }: Omit<KeylessServer, 'name'>,
  profiles: readonly string[],
  taken: readonly string[],
): { provider: string; changed: string[] } {
  const name = nameForKeylessServer(baseUrl, profiles, taken);
  const changed = profiles.filter((profile) => bindKeylessServers([{ name, baseUrl, model }], profile));
  return { provider: `custom:${name}`, changed };
}
