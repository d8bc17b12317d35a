import {
  type ChatMessage,
  type ChatTurn,
  closeToolObservations,
  withActiveAssistant,
  withoutOvertakenDoubts,
} from '../rows/index.ts';
import { passingError } from './passing.ts';
import { formatErrorMessage, isTopUpDue, refusedProvider, type TurnErrorContext } from './turn-errors.ts';

/** Shows the turn as failed, in the words for its failure. */
export function markActiveTurnFailed(
  rows: readonly ChatMessage[],
  error: string,
  turn: ChatTurn,
  context: TurnErrorContext,
): ChatMessage[] {
  const provider = refusedProvider(error);
  const passing = passingError(error);
  const failed = withActiveAssistant(closeToolObservations(rows, turn), turn, 'failed', {
    error: formatErrorMessage(error, context),
    ...(passing && { passing }),
    pending: false,
    localOnly: true,
    ...(context.outcomeUnknown && { outcomeUnknown: true }),
    ...(isTopUpDue(error, context) && { errorAction: { kind: 'top-up' } }),
    ...(provider && { errorAction: { kind: 'switch-to-custom', provider } }),
  });
  return withoutOvertakenDoubts(failed);
}
