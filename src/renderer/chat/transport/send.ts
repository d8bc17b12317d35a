import { DASHBOARD_ERROR } from '../../../shared/dashboard/protocol.ts';
import { t } from '../../i18n/index.ts';
import { toast } from '../../ui/index.ts';
import {
  ContinuousChatBusyError,
  MODEL_OUTAGE_NOT_SUBMITTED,
  QueuedSessionResumeNotSubmittedError,
} from '../failures/index.ts';
import type { ChatAttachment, ChatTurn } from '../rows/index.ts';
import { answerApproval, closeQuestion } from './asking.ts';
import type { Connection } from './connection.ts';
import { awaitStop } from './lost-work.ts';
import { createPromptAttempt, type PromptAttempt, pinIdentity } from './prompt-attempt.ts';
import { DashboardRouteMismatchError } from './route/proof.ts';
import { dashboardClientRouteIdentity, selectedRoute } from './route/selection.ts';
import { ensureRuntimeSession, leaveRuntimeSession } from './runtime-session.ts';
import {
  DashboardContextFolderUnavailableError,
  errorCode,
  errorMessage,
  LocalDashboardStartupError,
} from './session/errors.ts';
import { dashboardContinuationItemsFromTranscript } from './session/seed.ts';
import { dashboardPromptTextForAttachments } from './submit/attachments.ts';
import { type SendFailure, sendFailure } from './submit/failure.ts';
import { submitDashboardPromptWithRecovery } from './submit/prompt.ts';
import type { Tab } from './tab.ts';
import { failTurn } from './turn-failure.ts';
import { hasWork, prepare, release, resumeQueue } from './turns.ts';
import type { SendResult } from './types.ts';

const ATTACHMENTS_UNSUPPORTED =
  'Dashboard chat supports image attachments only in this build. Use Auto or Legacy for mixed file attachments.';

export interface Message {
  text: string;
  attachments: readonly ChatAttachment[];
  /** From the page's queue. */
  queued: boolean;
  /** Goes to the model even if it reads like a command. */
  directModelPrompt: boolean;
}

/** Carries one message of the active turn to the engine: as the answer it waits for, or as a new prompt. */
export async function sendMessage(tab: Tab, connection: Connection, message: Message): Promise<SendResult> {
  const { activeTurnRef, enabled, connectionMode } = tab.options;
  const turn = activeTurnRef.current;
  if (!enabled) return false;
  if (!turn) throw new Error('sendMessage needs an active turn');

  const decision = message.directModelPrompt ? undefined : APPROVAL_DECISIONS.get(message.text);
  if (tab.asking.approval && decision) return decideApproval(tab, connection, turn, decision);
  if (!message.queued) tab.setTurns(resumeQueue(tab.turns));

  const farFolder = connectionMode !== 'local' && message.attachments.some((it) => it.kind === 'folder-ref');
  if (tab.asking.question !== null && !farFolder && (await answerQuestion(tab, connection, turn, message))) return true;

  tab.setTurns(prepare(tab.turns, turn));
  if (farFolder) return fail(tab, turn, 'remote-mode-folder');
  const { identity } = tab;
  const sent = tab.lastPrompt.then(async () => {
    await awaitStop(tab);
    const wanted = identity === tab.identity && turn.status === 'running';
    return wanted ? sendPrompt(tab, connection, turn, message) : true;
  });
  tab.lastPrompt = sent.catch(() => {}); // Its own sender hears of the failure.
  return sent;
}

const APPROVAL_DECISIONS = new Map<string, 'once' | 'deny'>([
  ['/approve', 'once'],
  ['/deny', 'deny'],
]);

/** A decision that doesn't arrive leaves the request waiting, so that the user can decide again. */
async function decideApproval(tab: Tab, connection: Connection, turn: ChatTurn, choice: 'once' | 'deny') {
  const { identity } = tab;
  try {
    await answerApproval(tab, connection, choice);
  } catch (error) {
    if (identity === tab.identity) fail(tab, turn, errorMessage(error));
  }
  return true;
}

/** False when the question is gone, and the text is a prompt like any other. */
async function answerQuestion(tab: Tab, connection: Connection, turn: ChatTurn, message: Message): Promise<boolean> {
  const { identity, options } = tab;
  const question = tab.asking.question ?? '';
  const { text, attachments } = message;
  if (attachments.length > 0) {
    // An answer is text alone. Its files wait in the composer for the next message.
    options.onUnsubmittedMessage?.('', attachments);
    toast(t('chat.clarify.attachmentsKept'), { tone: 'warn' });
  }
  if (text.trim() === '') {
    // To the engine an empty answer means "decide yourself".
    takeBack(tab, turn);
    return true;
  }
  try {
    const client = await connection.ensure();
    const { status } = await client.request('clarify.respond', { request_id: question, answer: text });
    if (identity !== tab.identity) return true;
    if (status !== 'ok' && status !== 'expired') {
      throw new Error('Unexpected clarify.respond response; please retry your answer.');
    }
    closeQuestion(tab, question, status === 'ok' ? text : undefined);
    return status === 'ok';
  } catch (error) {
    if (identity !== tab.identity) return true;
    if (errorCode(error) === DASHBOARD_ERROR.busy || /no pending answer request/i.test(errorMessage(error))) {
      closeQuestion(tab, question);
      return false;
    }
    return fail(tab, turn, errorMessage(error));
  }
}

async function sendPrompt(tab: Tab, connection: Connection, turn: ChatTurn, message: Message): Promise<SendResult> {
  const { identity, options } = tab;
  const text = dashboardPromptTextForAttachments(message.text, message.attachments);
  if (text === null) {
    if (!options.fallbackOnUnavailable) return fail(tab, turn, ATTACHMENTS_UNSUPPORTED);
    tab.setTurns(release(tab.turns, turn));
    return false;
  }

  let attempt: PromptAttempt | null = null;
  try {
    const client = await connection.ensure('prompt');
    if (identity !== tab.identity) return true;
    // An engine that is at work again can go on, and closing its session would end that work.
    const mustReopen = tab.session.mustReopen && !hasWork(tab.turns);
    if (mustReopen) await leaveRuntimeSession(tab, client);
    const sessionCreated = await ensureRuntimeSession(tab, client, turn.userId);
    if (mustReopen && sessionCreated) {
      // The engine has nothing of what failed before.
      tab.recovered = dashboardContinuationItemsFromTranscript(options.transcript.rows(), turn.userId);
    }
    attempt = createPromptAttempt(tab, connection, client, {
      turn,
      text,
      attachments: message.attachments,
      sessionCreated,
    });
    await submitDashboardPromptWithRecovery(client, {
      sessionId: tab.session.id ?? '',
      storedSessionId: tab.storedSessionId,
      selected: options.sessionRoutePinned ? selectedRoute(options) : null,
      steps: attempt,
      ...(options.profile && { profile: options.profile }),
    });
  } catch (error) {
    // After a stop, or a change of account, the failure is nobody's business any more.
    if (identity !== tab.identity || turn.status === 'interrupted') return true;
    return endFailedSend(tab, connection, turn, message, error, attempt);
  }
  if (identity === tab.identity) handOverRoute(tab, connection);
  return true;
}

/** The page takes the proven model as the conversation's own, which doesn't change the connection's route. */
function handOverRoute({ session, options }: Tab, connection: Connection): void {
  const { pin } = session;
  if (!pin) return;
  const identity = pinIdentity(pin);
  if (options.sessionRoutePinned && identity === dashboardClientRouteIdentity(options)) return;
  connection.expectRoute(identity);
  options.onSessionRoutePinned?.(pin);
}

function endFailedSend(
  tab: Tab,
  connection: Connection,
  turn: ChatTurn,
  { text, attachments, queued }: Message,
  error: unknown,
  attempt: PromptAttempt | null,
): SendResult {
  const { options, session, turns } = tab;
  const failure = sendFailure(error, {
    connecting: connection.client === null && attempt === null,
    dispatched: attempt?.sent === true,
    queued,
    engineRunning: turns.running === true,
    fallback: options.fallbackOnUnavailable,
    keepsStoredRoute: session.keepsStoredRoute,
  });
  if (failure.reopens) session.mustReopen = true;
  tellPage(tab, error);

  switch (failure.outcome) {
    case 'busy':
      takeBack(tab, turn);
      throw new ContinuousChatBusyError();
    case 'queue-pauses':
      takeBack(tab, turn);
      throw new QueuedSessionResumeNotSubmittedError(failure.text);
    case 'other-road':
      console.warn('Falling back to legacy chat transport.', error);
      tab.setTurns(release(turns, turn));
      return false;
    default:
      if (failure.givesBack) options.onUnsubmittedMessage?.(text, attachments);
      fail(tab, turn, failureText(tab, error, failure));
      return failure.outcome === 'model-outage' ? MODEL_OUTAGE_NOT_SUBMITTED : true;
  }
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
  const fallback = `模型没有切换成功,这条消息没有发出去。当前实际在用:${live.model}。请重新选择模型或新建对话再试。`;
  return [options.routeMismatchMessage?.(live) ?? fallback, error.gatewayNote].filter(Boolean).join('\n');
}

const liveRoute = ({ liveProvider, liveModel }: DashboardRouteMismatchError) => ({
  provider: liveProvider,
  model: liveModel,
});

function fail(tab: Tab, turn: ChatTurn, error: string): true {
  failTurn(tab, turn, error);
  tab.setTurns(release(tab.turns, turn));
  return true;
}

/** The message was not sent and will come again as a new turn, or is back in the composer: its rows go. */
function takeBack(tab: Tab, turn: ChatTurn): void {
  tab.options.transcript.update((rows) => rows.filter((row) => !('turnId' in row) || row.turnId !== turn.turnId));
  tab.setTurns(release(tab.turns, turn));
}
