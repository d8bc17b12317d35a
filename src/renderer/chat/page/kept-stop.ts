import { jsonOf, textsOf } from '../../../shared/record.ts';
import { readItem, rootScopedKey, writeItem } from '../../storage.ts';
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

const STEPS_KEY = 'ostrel.stopped-steps';
const MOST_STEPS = 100;

const stoppedSteps = (): string[] => textsOf(jsonOf(readItem(rootScopedKey(STEPS_KEY))));

/** Without it, the step at which an engine elsewhere was stopped would look for ever as if it waited for an answer. */
export function keepStoppedStep(rows: readonly ChatMessage[]): void {
  const step = rows.findLast((row) => row.kind === 'tool_call');
  if (step?.kind !== 'tool_call' || wasStoppedAt(step.callId)) return;
  writeItem(rootScopedKey(STEPS_KEY), JSON.stringify([...stoppedSteps(), step.callId].slice(-MOST_STEPS)));
}

export const wasStoppedAt = (callId: string): boolean => stoppedSteps().includes(callId);
