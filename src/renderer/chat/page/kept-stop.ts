import { type ChatMessage, type ChatTurn, isBubbleMessage, isSaidIntoTurn } from '../rows/index.ts';

/**
 * The engine stores what was said until a stop, and nothing of the stop. Not kept where it couldn't be told which answer
 * was stopped: of a turn that the user steered, the store makes several.
 */
export function keepStop(turn: ChatTurn, rows: readonly ChatMessage[], sessionId: string, profile: string): void {
  const { sentAt, userId } = turn;
  const asked = rows.findIndex(({ id }) => id === userId);
  const question = rows[asked];
  if (sentAt === undefined || !question || !isBubbleMessage(question) || !question.content) return;
  if (rows.slice(asked).some(isSaidIntoTurn)) return;
  const record = { userContent: question.prompt ?? question.content, error: '', sentAt, stoppedAt: Date.now() / 1000 };
  window.ostrelAPI.recordSessionLocalError(sessionId, record, profile).catch(() => {}); // Only a note.
}
