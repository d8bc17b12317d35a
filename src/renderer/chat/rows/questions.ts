/*
 * Builds the row of a question that the agent asks, from its parts or from a stored tool call; the
 * second way goes through the first, so blank choices are dropped in both.
 */
import { answerIn } from '../../../shared/chat/question.ts';
import { fieldsOf, jsonOf, textOf, textsOf } from '../../../shared/record.ts';
import type { ClarifyMessage } from '../../conversation/index.ts';

export function questionRow(requestId: string, question: string, choices: readonly string[]): ClarifyMessage {
  const offered = choices.filter((choice) => choice.trim() !== '');
  return { id: `clarify-${requestId}`, role: 'agent', kind: 'clarify', requestId, question, choices: offered };
}

/** A question as the store has it: the tool's arguments, and its result if it came to one. */
export function storedQuestionRow(id: string, args: string, result: string | undefined): ClarifyMessage {
  const { question, choices } = fieldsOf(jsonOf(args));
  const row = { ...questionRow(id, textOf(question), textsOf(choices)), resolved: true };
  // Without a result the question counts as unanswered; a result without a readable answer leaves
  // it merely resolved.
  if (result === undefined) return { ...row, unanswered: true };
  const answer = answerIn(result);
  return answer === undefined ? row : { ...row, answer };
}
