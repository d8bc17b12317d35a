import { BUILD_SETTINGS } from '../../shared/build-settings.ts';
import type { RootOwner } from '../roots/index.ts';

/** Stands where a managed route has no relay token yet, so that it never falls back to another key. No service accepts it. */
export const RELAY_TOKEN_PLACEHOLDER = 'sk-quorvel-no-relay-credential';

/** The service puts it in front of every token that an organisation pays for. */
export function isOrgToken(token: unknown): token is string {
  const prefix = BUILD_SETTINGS.organisationTokenPrefix;
  return typeof token === 'string' && token.startsWith(prefix) && /^\S+$/.test(token.slice(prefix.length));
}

/** The relay token of the current login. It lives in memory and in engine environments, nowhere else. */
export function createRelayToken(rootOwner: () => RootOwner) {
  let relayToken: string | null = null;

  /** In an organisation's root nobody's own token may be used. */
  function relayTokenAllowedInCurrentRoot(token: string): boolean {
    const owner = rootOwner();
    if (owner === null || typeof owner === 'string' || owner.kind !== 'org') return true;
    return token === RELAY_TOKEN_PLACEHOLDER || isOrgToken(token);
  }

  function setRelayToken(token: string): void {
    const trimmed = token.trim();
    if (relayTokenAllowedInCurrentRoot(trimmed)) relayToken = trimmed || null;
    else console.warn('[org-runtime] rejected non-organization credential write');
  }

  return {
    relayTokenAllowedInCurrentRoot,
    setRelayToken,
    getRelayToken: () => relayToken,
    forgetRelayToken: () => {
      relayToken = null;
    },
    /** What a managed engine process gets as its key. */
    relayTokenToGive: () => relayToken ?? RELAY_TOKEN_PLACEHOLDER,
  };
}
