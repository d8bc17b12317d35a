import type { PromptReceipt } from '../../../../shared/dashboard/protocol.ts';
import type { DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import { type ChatTurn, type CorrectionStatus, createTurn, endOfTurnRows } from '../../rows/index.ts';
import { profileParam, type Tab } from '../tab.ts';

const ANSWERS: CorrectionStatus[] = ['received', 'not-current', 'unsupported'];

/** Tells a voice call that the engine took its task, and gives it the way to correct that very turn and no other. */
export function confirmVoiceTask(tab: Tab, client: DashboardSocket, turn: ChatTurn, receipt: PromptReceipt): void {
  const { session, identity } = tab;
  const { turn_id, stored_session_id: storedId } = receipt.execution ?? {};
  const turnId = turn_id ?? '';
  const sessionId = session.id;

  if (sessionId && storedId && storedId === tab.conversation.storedId && /^[0-9a-f]{32}$/.test(turnId)) {
    const isCurrent = () => identity === tab.identity && session === tab.session && client.connected;
    const named = { session_id: sessionId, stored_session_id: storedId, expected_turn_id: turnId };
    turn.onVoiceExecution?.(async (correctionId, text) => {
      if (!isCurrent()) return 'not-current';
      if (!correctionId.trim() || !text.trim()) return 'unconfirmed';
      const reply = await client
        .request('session.redirect_owned_turn', { ...named, correction_id: correctionId, text, ...profileParam(tab) })
        .catch(() => undefined); // It may have arrived all the same.
      const isOurs = reply?.turn_id === turnId && reply.correction_id === correctionId;
      const status = ANSWERS.find((known) => isOurs && known === reply.status) ?? 'unconfirmed';
      if (status === 'received' && isCurrent()) showCorrection(tab, turn, text);
      return status;
    });
  }
  if (receipt.status === 'queued' || receipt.status === 'streaming') turn.onVoiceReceipt?.('accepted');
}

/** As a typed word to the running turn stands: the engine stores both alike. */
function showCorrection({ options }: Tab, turn: ChatTurn, content: string): void {
  const { userId: id, turnId } = createTurn('user-redirect');
  const row = { id, role: 'user' as const, content, turnId, timestamp: Date.now() };
  options.transcript.update((rows) => rows.toSpliced(endOfTurnRows(rows, turn), 0, row));
}
