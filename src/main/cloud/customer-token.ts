import type { RootOwner } from '../roots/index.ts';

/** Stands where a managed route has no credential yet, so that it never falls back to another key. No service accepts it. */
export const RELAY_FAILCLOSED_KEY = 'sk-quorvel-no-relay-credential';

/** The service puts it in front of every token that an organisation pays for. */
export const isOrgToken = (token: unknown): token is string =>
  typeof token === 'string' && /^qv-org-rt1-\S+$/.test(token);

/** The relay credential of the current login. It lives in memory and in engine environments, nowhere else. */
export function createCustomerToken(rootOwner: () => RootOwner) {
  let customerToken: string | null = null;

  /** In an organisation's root nobody's own credential may be used. */
  function runtimeTokenAllowedInCurrentRoot(token: string): boolean {
    const owner = rootOwner();
    if (owner === null || typeof owner === 'string' || owner.kind !== 'org') return true;
    return token === RELAY_FAILCLOSED_KEY || isOrgToken(token);
  }

  function setCustomerToken(token: string): void {
    const trimmed = token.trim();
    if (runtimeTokenAllowedInCurrentRoot(trimmed)) customerToken = trimmed || null;
    else console.warn('[org-runtime] rejected non-organization credential write');
  }

  return {
    runtimeTokenAllowedInCurrentRoot,
    setCustomerToken,
    getCustomerToken: () => customerToken,
    clearCustomerToken: () => {
      customerToken = null;
    },
    /** What a managed engine process gets as its key. */
    relayAccountHandle: () => customerToken ?? RELAY_FAILCLOSED_KEY,
  };
}
