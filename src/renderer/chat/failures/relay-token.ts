import type { TokenReplacement } from '../../../shared/models/token-replacement.ts';
import { t } from '../../i18n/index.ts';
import { type ChatMessage, type ChatTurn, isBubbleMessage } from '../rows/index.ts';

interface FailedTurn {
  turn: ChatTurn;
  profile: string | undefined;
  update(change: (rows: readonly ChatMessage[]) => ChatMessage[]): void;
}

const TEXTS = {
  replaced: 'errors.relayTokenReplaced',
  refused: 'errors.relayRefused',
  denied: 'organization.refusals.denied',
  silent: 'errors.relayTokenSilent',
};

const exchanges = new Map<string, Promise<TokenReplacement>>();

/**
 * The exchange of the profile's token that is under way. Until it settles the relay refuses whatever is sent, and then
 * the engine starts anew.
 */
export const relayTokenExchange = (profile = 'default'): Promise<unknown> | undefined => exchanges.get(profile);

function exchange(profile = 'default'): Promise<TokenReplacement> {
  const own = window.ostrelAPI
    .replaceRelayToken(profile)
    .catch(() => 'refused' as const)
    .finally(() => exchanges.get(profile) === own && exchanges.delete(profile));
  exchanges.set(profile, own);
  return own;
}

/** Gets another token for a turn that failed by it. The turn's error, which is answered too, then says what to do. */
export async function replaceRelayToken({ turn, profile, update }: FailedTurn): Promise<string> {
  const error = t(TEXTS[await exchange(profile)]);
  update((rows) =>
    rows.map((row) => (isBubbleMessage(row) && row.turnId === turn.turnId && row.error ? { ...row, error } : row)),
  );
  return error;
}
