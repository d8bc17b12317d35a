import type { TokenReplacement } from '../../shared/models/token-replacement.ts';

interface TokenWatchParts {
  /** Whether the relay, which the maker had switched off, is on again. */
  isRelayBack(): Promise<boolean>;
  /** Somebody is signed in whose agents need a token. */
  isTokenWanted(): boolean;
  heldToken(): string | null;
  /** Gets a token, and hands it to every engine that lacks it. Never rejects. */
  provision(): Promise<unknown>;
  /** The profiles on the relay whose gateways run. */
  gatewaysOnRelay(): Promise<string[]>;
  /** Undefined when the relay doesn't say. */
  isTokenTaken(profile: string): Promise<boolean | undefined>;
  replaceToken(profile: string): Promise<TokenReplacement>;
  /** To every engine that has another one. */
  handTokenOn(): Promise<void>;
}

/**
 * One look at whether the relay serves this computer, which makes up for whatever has failed before. A chat tells of a
 * refusal; of what messengers and jobs meet, nobody here hears.
 */
export function createTokenWatch(parts: TokenWatchParts) {
  /** Came in answer to a refusal. Engines get it once the relay takes it, or each look could cost them a restart. */
  let successor: string | null = null;

  /** A successor that isn't is handed on. */
  async function isRefused(profile: string): Promise<boolean> {
    const token = parts.heldToken();
    const isTaken = await parts.isTokenTaken(profile);
    if (token !== parts.heldToken()) return false;
    if (isTaken && token === successor) {
      successor = null;
      await parts.handTokenOn();
    }
    return isTaken === false;
  }

  return async function look(): Promise<void> {
    if ((await parts.isRelayBack()) || (parts.heldToken() === null && parts.isTokenWanted())) await parts.provision();
    if (parts.heldToken() === null) return;
    const [profile] = await parts.gatewaysOnRelay();
    if (profile === undefined || !(await isRefused(profile))) return;
    if ((await parts.replaceToken(profile)) !== 'replaced') return;
    successor = parts.heldToken();
    await isRefused(profile);
  };
}
