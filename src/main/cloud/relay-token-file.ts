import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readWhenFree, removeWhenFree } from '../../platform/files/index.ts';
import { readySafeStorage } from '../accounts/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { replaceFile } from '../roots/index.ts';
import { relayTokenAllowedInCurrentRoot } from './relay.ts';

/** A token is good for one installation at one service. */
export interface RelayTokenKey {
  installId: string;
  identityUrl: string;
}

export const relayTokenFile = () => join(enginePaths.OSTREL_HOME, 'desktop-relay-token.bin');

/** Throws when the sealed relay token stays in the active root. */
export const deleteSavedRelayToken = () => removeWhenFree(relayTokenFile());

export function saveRelayToken(key: RelayTokenKey, token: string): void {
  if (!relayTokenAllowedInCurrentRoot(token) || !readySafeStorage.available()) return;
  try {
    const sealed = readySafeStorage.encrypt(JSON.stringify({ ...key, token, attributed: true }));
    replaceFile(relayTokenFile(), sealed);
  } catch {
    // The next start fetches one again.
  }
}

export function loadRelayToken({ installId, identityUrl }: RelayTokenKey): string | null {
  if (!existsSync(relayTokenFile()) || !readySafeStorage.available()) return null;
  try {
    const entry = JSON.parse(readySafeStorage.decrypt(readWhenFree(relayTokenFile())));
    if (entry.installId !== installId || entry.identityUrl !== identityUrl) return null;
    const { attributed, token } = entry;
    if (attributed === true)
      return typeof token === 'string' && token && relayTokenAllowedInCurrentRoot(token) ? token : null;
  } catch {
    // Damaged: it goes like one that belongs to nobody.
  }
  deleteSavedRelayToken();
  return null;
}
