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
  silent: 'errors.relayTokenSilent',
};

/** Gets another token for a turn that failed by it. The turn's error, which is answered too, then says what to do. */
export async function replaceRelayToken({ turn, profile, update }: FailedTurn): Promise<string> {
  const outcome = await window.ostrelAPI.replaceRelayToken(profile).catch(() => 'refused' as const);
  const error = t(TEXTS[outcome]);
  update((rows) =>
    rows.map((row) => (isBubbleMessage(row) && row.turnId === turn.turnId && row.error ? { ...row, error } : row)),
  );
  return error;
}
