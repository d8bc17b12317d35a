import type { TokenReplacement } from '../../shared/models/token-replacement.ts';

interface TokenWatchParts {
  /** The profiles on the relay whose gateways run. */
  gatewaysOnRelay(): Promise<string[]>;
  heldToken(): string | null;
  /** Undefined when the relay doesn't say. */
  isTokenTaken(profile: string): Promise<boolean | undefined>;
  replaceToken(profile: string): Promise<TokenReplacement>;
}

/**
 * One look at whether the relay still takes its token. A chat tells of a refusal; of what messengers and jobs meet, nobody
 * here hears.
 */
export function createTokenWatch({ gatewaysOnRelay, heldToken, isTokenTaken, replaceToken }: TokenWatchParts) {
  /** Came in answer to a refusal. Refused as well, it shows that asking again helps nobody. */
  let successor: string | null = null;

  return async function look(): Promise<void> {
    const token = heldToken();
    const [profile] = token === null ? [] : await gatewaysOnRelay();
    if (profile === undefined) return;
    const isTaken = await isTokenTaken(profile);
    if (isTaken) successor = null;
    if (isTaken !== false || token === successor || token !== heldToken()) return;
    if ((await replaceToken(profile)) !== 'silent') successor = heldToken();
  };
}
