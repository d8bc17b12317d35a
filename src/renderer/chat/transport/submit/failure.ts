import {
  DashboardConnectionClosedError,
  DashboardRequestNotSentError,
  DashboardRequestTimeoutError,
} from '../../../../shared/dashboard/socket.ts';
import { t } from '../../../i18n/index.ts';
import { formatErrorMessage, isContinuousChatBusy, isModelOutage, sendFailureText } from '../../failures/index.ts';
import { DashboardRouteMismatchError } from '../route/proof.ts';
import {
  DashboardContextFolderUnavailableError,
  DashboardReachableError,
  DashboardStoredSessionMissingError,
  errorMessage,
  LocalDashboardStartupError,
} from '../session/errors.ts';

/** What becomes of a message that couldn't be sent. */
export interface SendFailure {
  outcome:
    | 'failed'
    /** The engine is busy: the page's queue tries again. */
    | 'busy'
    /** The message goes back to the head of the page's queue, which waits for the user. */
    | 'queue-pauses'
    /** The legacy road may carry it. */
    | 'other-road'
    /** Its model is in outage: the page keeps it for later. */
    | 'model-outage';
  text: string;
  /** The message goes back into the composer. */
  givesBack: boolean;
  /** The runtime session may be in no state to go on: the next prompt opens a fresh one. */
  reopens: boolean;
}

interface SendSituation {
  /** No client was connected yet. */
  connecting: boolean;
  /** The prompt left: whether the engine has it is unknown. */
  dispatched: boolean;
  /** It came from the page's queue. */
  queued: boolean;
  engineRunning: boolean;
  /** The legacy road is there. */
  fallback: boolean;
  /** The conversation was learned from an engine that is no longer connected. */
  ofOtherEngine: boolean;
  /** The conversation's own model is still to be confirmed. */
  keepsStoredRoute: boolean;
}

/** This engine takes no attachments over the dashboard. */
export class AttachmentsUnavailableError extends Error {
  constructor() {
    super(
      'Quorvel dashboard could not attach the selected file. Use Auto or Legacy to fall back to the legacy attachment path.',
    );
  }
}

/** Codes that stand for a refusal, and the texts for it before and after the prompt left. */
const TEXTS: Record<string, { before: string; after?: string }> = {
  'runtime-identity-unavailable': { before: 'errors.modelNotReady', after: 'errors.modelFailed' },
  'managed-runtime-owner-unavailable': { before: 'errors.modelNotReady', after: 'errors.modelFailed' },
  'recovered-session-route-proof-unavailable': { before: 'errors.modelNotReady' },
  'runtime-identity-mismatch': { before: 'errors.otherModelConnected', after: 'errors.otherModelAnswered' },
  'session-route-evidence-mismatch': { before: 'errors.otherModelInChat' },
  'session-route-persistence-failed': { before: 'errors.modelNotKept' },
  'model-selection-required': { before: 'errors.modelNotChosen' },
  'switch-busy': { before: 'errors.switching' },
  'Quorvel backend update in progress': { before: 'errors.switching' },
  'model-environment-transitioning': { before: 'errors.modelNotReady' },
  'session-model-override-requires-dashboard': { before: 'turns.unsent.ownModel' },
  'session-model-override-attachments-require-dashboard': { before: 'turns.unsent.ownModelWithFiles' },
  'images-require-gateway': { before: 'turns.unsent.imagesNeedGateway' },
};

/** The connection was given up for another one in the middle of the work. */
const SUPERSEDED = ['org-context-changed', 'prompt-dispatch-superseded', 'Quorvel dashboard connection was superseded'];

/** Failures of the managed model's own connection, which may be ready a moment later. */
const OWNER_NOT_READY = ['runtime-identity-unavailable', 'managed-runtime-owner-unavailable'];

export function sendFailure(error: unknown, situation: SendSituation): SendFailure {
  const { connecting, dispatched, queued, fallback } = situation;
  const code = isLeftBehind(error, situation.ofOtherEngine) ? t('errors.otherEngine') : errorMessage(error);
  const unsent = !dispatched;
  const failed = (text: string, more: Partial<SendFailure> = {}): SendFailure => ({
    outcome: 'failed',
    text,
    givesBack: false,
    reopens: false,
    ...more,
  });
  /** The message certainly didn't go out, so nobody has to type it again: it stands in the field, or waits as before. */
  const returned = (text: string, more: Partial<SendFailure> = {}): SendFailure =>
    failed(text, { ...more, ...(queued ? { outcome: 'queue-pauses' } : { givesBack: true }) });

  if (error instanceof LocalDashboardStartupError) return returned(code);
  if (error instanceof DashboardConnectionClosedError || SUPERSEDED.includes(code)) {
    return unsent ? returned(t('errors.notSent')) : failed(t('errors.connectionLost'));
  }
  if (connecting) {
    const isAnswered = error instanceof DashboardStoredSessionMissingError || error instanceof DashboardReachableError;
    return fallback && !isAnswered ? failed(code, { outcome: 'other-road' }) : returned(code);
  }
  if (error instanceof DashboardRequestNotSentError && unsent) return returned(t('errors.notSent'));
  if (error instanceof DashboardRequestTimeoutError && unsent) return returned(t('errors.notSentInTime'));
  if (isContinuousChatBusy(error, situation.engineRunning)) return failed(code, { outcome: 'busy' });
  if (error instanceof DashboardContextFolderUnavailableError) return returned(t('errors.folderUnavailable'));
  if (error instanceof AttachmentsUnavailableError)
    return fallback ? failed(code, { outcome: 'other-road' }) : returned(code);
  if (error instanceof DashboardRouteMismatchError) return returned(code, { reopens: true });

  const reopens = needsFreshSession(error, situation);
  const words = TEXTS[code];
  const key = unsent ? words?.before : (words?.after ?? words?.before);
  const text = key === undefined ? code : t(key);
  if (unsent && isModelOutage(error)) return failed(text, { outcome: 'model-outage', reopens });
  return unsent ? returned(text, { reopens }) : failed(text, { reopens });
}

/** A conversation that was left with another engine isn't lost, and no second try finds it here. */
const isLeftBehind = (error: unknown, ofOtherEngine: boolean): boolean =>
  ofOtherEngine && error instanceof DashboardStoredSessionMissingError;

/** The words for work beside the turns that didn't reach the engine, or that it refused. */
export function unsentText(error: unknown, ofOtherEngine = false): string {
  if (isLeftBehind(error, ofOtherEngine)) return t('errors.otherEngine');
  const code = errorMessage(error);
  if (error instanceof DashboardConnectionClosedError || SUPERSEDED.includes(code)) return t('errors.endUnheard');
  if (error instanceof DashboardContextFolderUnavailableError) return t('errors.folderUnavailable');
  const key = TEXTS[code]?.before;
  return key ? t(key) : formatErrorMessage(sendFailureText(error), { managedRelay: false });
}

function needsFreshSession(error: unknown, { dispatched, keepsStoredRoute }: SendSituation): boolean {
  if (error instanceof DashboardRequestTimeoutError || error instanceof DashboardRequestNotSentError) return false;
  const message = errorMessage(error);
  if (keepsStoredRoute && message.includes('invalid-session-route-record')) return false;
  return !(OWNER_NOT_READY.includes(message) && (keepsStoredRoute || !dispatched));
}
