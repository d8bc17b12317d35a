import type { PassingError } from '../../conversation/index.ts';
import {
  formatErrorMessage,
  isRelayTokenRefused,
  markActiveTurnFailed,
  noteTurnFailure,
  passingError,
  replaceRelayToken,
  type TurnErrorContext,
  wordsLater,
  wordsNow,
} from '../failures/index.ts';
import { type BubbleMessage, type ChatMessage, type ChatTurn, isBubbleMessage } from '../rows/index.ts';
import type { Tab } from './tab.ts';

/**
 * Ends the turn as failed, with its reason in the transcript and in the conversation's history. With an "unknown"
 * outcome the engine may carry it out all the same.
 */
export function failTurn(tab: Tab, turn: ChatTurn, error: string, outcome: 'failed' | 'unknown' = 'failed'): void {
  turn.status = 'failed';
  if (outcome === 'unknown') turn.inDoubt = true;
  const context = { ...errorContext(tab, turn), outcomeUnknown: outcome === 'unknown' };
  noteTurnFailure(error, context);
  tab.options.transcript.update((rows) => markActiveTurnFailed(rows, error, turn, context));
  const record = (text: string) => recordLocalError(tab, turn, text, context.outcomeUnknown);
  const { profile, transcript } = tab.options;
  const passing = passingError(error);
  if (isRelayTokenRefused(error, context))
    void replaceRelayToken({ turn, profile, update: transcript.update }).then(record);
  else record(passing ? wordsLater(passing) : formatErrorMessage(error, context));
  tab.options.setToolProgress(null);
}

/** The moment of these failures is over, or another one has come. */
export function replacePassing(tab: Tab, over: PassingError, next?: PassingError): void {
  const isOver = (row: ChatMessage): row is BubbleMessage => isBubbleMessage(row) && row.passing === over;
  function renewed(row: ChatMessage): ChatMessage {
    if (!isOver(row)) return row;
    const { passing: _, ...rest } = row;
    return next ? { ...rest, error: wordsNow(next), passing: next } : { ...rest, error: wordsLater(over) };
  }
  tab.options.transcript.update((rows) => (rows.some(isOver) ? rows.map(renewed) : rows));
}

function errorContext({ session, options, orgRequestOfTurn }: Tab, turn: ChatTurn): TurnErrorContext {
  const orgRequest = orgRequestOfTurn.get(turn);
  const elsewhere = options.connectionMode !== 'local';
  if (orgRequest) return { managedRelay: true, orgRequest, elsewhere };
  const managedRelay = options.managedRelay === true;
  const { provider } = session.pin ?? options;
  return { managedRelay, provider, elsewhere, ...(session.routeKind && { requestRoute: session.routeKind }) };
}

/** The engine may not store a turn that failed: then only this tells of it when the conversation is opened again. */
function recordLocalError(tab: Tab, turn: ChatTurn, error: string, outcomeUnknown: boolean): void {
  const { options } = tab;
  const { storedId } = tab.conversation;
  const question = options.transcript.rows().find((row) => row.id === turn.userId);
  if (!storedId || !question || !isBubbleMessage(question) || !question.content || question.localOnly) return;
  const sent = turn.sentAt !== undefined && { sentAt: turn.sentAt, outcomeUnknown };
  window.ostrelAPI
    .recordSessionLocalError(
      storedId,
      { userContent: question.prompt ?? question.content, error, ...sent },
      options.profile,
    )
    .catch(() => {}); // The failure is on the screen; its record is an extra.
}
