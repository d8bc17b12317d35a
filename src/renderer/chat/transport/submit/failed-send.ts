import { getLocale, t } from '../../../i18n/index.ts';
import {
  ContinuousChatBusyError,
  formatErrorMessage,
  MODEL_OUTAGE_NOT_SUBMITTED,
  QueuedSessionResumeNotSubmittedError,
} from '../../failures/index.ts';
import type { ChatTurn } from '../../rows/index.ts';
import { named } from '../conversation.ts';
import { DashboardRouteMismatchError } from '../route/proof.ts';
import { DashboardContextFolderUnavailableError, LocalDashboardStartupError } from '../session/errors.ts';
import { releaseMissing } from '../session/runtime.ts';
import { noteMissed, type Tab } from '../tab.ts';
import { failTurn } from '../turn-failure.ts';
import { keepBack, release } from '../turns.ts';
import type { Message, Prompt, SendResult } from '../types.ts';
import { type SendFailure, sendFailure } from './failure.ts';

/** Does what is due to a message whose prompt failed: shows why, gives it back, or leaves it to the queue. */
export function endFailedSend(
  tab: Tab,
  { text, attachments, queued }: Message,
  { turn, stage }: Prompt,
  error: unknown,
): SendResult {
  const { options, session, turns } = tab;
  const failure = sendFailure(error, {
    connecting: stage === 'connecting',
    dispatched: stage === 'sent',
    queued,
    engineRunning: turns.running === true,
    fallback: options.fallbackOnUnavailable,
    ofOtherEngine: options.isOfOtherEngine?.() === true,
    keepsStoredRoute: session.keepsStoredRoute,
  });
  if (failure.reopens) session.mustReopen = true;
  if (stage === 'sent') {
    noteMissed(tab);
    // What becomes of it is looked for; until then it doesn't stand in the field as well.
    turn.onImageInterjectionAccepted?.();
  }
  tellPage(tab, error);
  releaseMissing(tab, error);
  const reason = failureText(tab, error, failure);

  switch (failure.outcome) {
    case 'busy':
      takeBack(tab, turn);
      throw new ContinuousChatBusyError();
    case 'queue-pauses':
      takeBack(tab, turn);
      throw new QueuedSessionResumeNotSubmittedError(formatErrorMessage(reason, { managedRelay: false }));
    case 'other-road':
      console.warn('Falling back to legacy chat transport.', error);
      return leaveToOtherRoad(tab, turn);
    default:
      failSend(tab, turn, reason, stage === 'sent' ? 'unknown' : 'failed');
      // A picture that was to interrupt a turn still stands in the field, with its words.
      if (failure.givesBack && !turn.onImageInterjectionAccepted)
        options.onUnsubmittedMessage?.(text, attachments, turn);
      return failure.outcome === 'model-outage' ? MODEL_OUTAGE_NOT_SUBMITTED : true;
  }
}

/** The legacy road carries the turn, of which this session will know nothing. */
export function leaveToOtherRoad(tab: Tab, turn: ChatTurn): false {
  if (tab.session.id !== null) tab.session.mustReopen = true;
  // The store has never heard of a conversation without a prompt: the other road couldn't go on with it.
  if (tab.conversation.unused) tab.setConversation(named(null));
  tab.setTurns(release(tab.turns, turn));
  return false;
}

function tellPage({ options }: Tab, error: unknown): void {
  if (error instanceof LocalDashboardStartupError && error.failure.actualStartupFailure) {
    options.onLocalBackendFailure?.(error.failure);
  }
  if (error instanceof DashboardContextFolderUnavailableError) options.onContextFolderUnavailable?.(error.folder);
  if (error instanceof DashboardRouteMismatchError) options.onRouteMismatch?.(liveRoute(error));
}

function failureText({ options }: Tab, error: unknown, { text }: SendFailure): string {
  if (!(error instanceof DashboardRouteMismatchError)) return text;
  const live = liveRoute(error);
  const fallback = t('chat.routeMismatch', getLocale(), { model: live.model });
  return [options.routeMismatchMessage?.(live) ?? fallback, error.gatewayNote].filter(Boolean).join('\n');
}

const liveRoute = ({ liveProvider, liveModel }: DashboardRouteMismatchError) => ({
  provider: liveProvider,
  model: liveModel,
});

export function failSend(tab: Tab, turn: ChatTurn, error: string, outcome?: 'failed' | 'unknown'): true {
  failTurn(tab, turn, error, outcome);
  tab.setTurns(outcome === 'unknown' ? release(tab.turns, turn) : keepBack(tab.turns, turn));
  return true;
}

/** The message was not sent and will come again as a new turn: its rows go. */
function takeBack(tab: Tab, turn: ChatTurn): void {
  tab.options.transcript.update((rows) => rows.filter((row) => !('turnId' in row) || row.turnId !== turn.turnId));
  tab.setTurns(release(tab.turns, turn));
}
