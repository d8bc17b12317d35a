import { isContinuousChatBusy } from '../../failures/index.ts';
import {
  DashboardConnectionClosedError,
  DashboardRequestNotSentError,
  DashboardRequestTimeoutError,
} from '../client.ts';
import { DashboardRouteMismatchError } from '../route/proof.ts';
import {
  CONNECTION_LOST,
  DashboardContextFolderUnavailableError,
  DashboardReachableError,
  DashboardStoredSessionMissingError,
  errorCode,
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

export interface SendSituation {
  /** No client was connected yet. */
  connecting: boolean;
  /** The prompt left: whether the engine has it is unknown. */
  dispatched: boolean;
  /** It came from the page's queue. */
  queued: boolean;
  engineRunning: boolean;
  /** The legacy road is there. */
  fallback: boolean;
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

const NOT_SENT = '聊天连接已断开，这条消息没有发出。';
const FOLDER_UNAVAILABLE = '所选目录当前无法使用，这条消息没有发出。请重新选择目录，或解除目录后再发送。';

/** Codes that stand for a refusal, in the user's words before and after the prompt left. */
const TEXTS: Record<string, { before: string; after?: string }> = {
  'runtime-identity-unavailable': {
    before: '模型连接尚未准备好，这条消息没有发出。请稍后重试。',
    after: '模型连接异常，消息发送状态未确认。请检查会话后再试。',
  },
  'managed-runtime-owner-unavailable': {
    before: '模型连接尚未准备好，这条消息没有发出。请稍后重试。',
    after: '模型连接异常，消息发送状态未确认。请检查会话后再试。',
  },
  'runtime-identity-mismatch': {
    before: '当前模型连接与所选模型不一致，这条消息没有发出。请重新选择模型后重试。',
    after: '模型连接不一致，消息发送状态未确认。请检查会话后再试。',
  },
  'session-route-evidence-mismatch': {
    before: '当前会话模型与所选模型不一致，这条消息没有发出。请重新选择模型后重试。',
  },
  'session-route-persistence-failed': {
    before: '未能保存本聊天的模型设置，这条消息没有发出。请在本机存储恢复后再发送。',
  },
  'model-selection-required': { before: '当前会话还没有选择模型，这条消息没有发出。请选择模型后再发送。' },
  'switch-busy': { before: '正在更新或切换账号，这条消息没有发出。请稍后再发送。' },
};

/** The connection was given up for another one in the middle of the work. */
const SUPERSEDED = ['org-context-changed', 'prompt-dispatch-superseded', 'Quorvel dashboard connection was superseded'];

/** Failures of the managed model's own connection, which may be ready a moment later. */
const OWNER_NOT_READY = ['runtime-identity-unavailable', 'managed-runtime-owner-unavailable'];

export function sendFailure(error: unknown, situation: SendSituation): SendFailure {
  const { connecting, dispatched, queued, fallback } = situation;
  const code = errorMessage(error);
  const unsent = !dispatched;
  const failed = (text: string, more: Partial<SendFailure> = {}): SendFailure => ({
    outcome: 'failed',
    text,
    givesBack: false,
    reopens: false,
    ...more,
  });
  /** The message certainly didn't go out, so nobody has to type it again. */
  const returned = (text: string, more: Partial<SendFailure> = {}): SendFailure =>
    failed(text, { ...more, ...(queued ? { outcome: 'queue-pauses' } : { givesBack: true }) });

  if (error instanceof LocalDashboardStartupError) return failed(code, { givesBack: !queued });
  if (error instanceof DashboardConnectionClosedError || SUPERSEDED.includes(code)) {
    return unsent ? returned(NOT_SENT) : failed(CONNECTION_LOST);
  }
  if (connecting) {
    if (error instanceof DashboardStoredSessionMissingError) return returned(code);
    if (fallback && !(error instanceof DashboardReachableError)) return failed(code, { outcome: 'other-road' });
    return failed(code, { givesBack: !queued });
  }
  if (error instanceof DashboardRequestNotSentError && unsent) return returned(NOT_SENT);
  if (isContinuousChatBusy(error, situation.engineRunning)) return failed(code, { outcome: 'busy' });
  if (error instanceof DashboardContextFolderUnavailableError) return failed(FOLDER_UNAVAILABLE);
  if (error instanceof AttachmentsUnavailableError) return failed(code, fallback ? { outcome: 'other-road' } : {});
  if (error instanceof DashboardRouteMismatchError) return failed(code, { reopens: true });

  const reopens = needsFreshSession(error, situation);
  const words = TEXTS[code];
  const text = (unsent ? words?.before : (words?.after ?? words?.before)) ?? code;
  if (unsent && errorCode(error) === 'MODEL_OUTAGE') return failed(text, { outcome: 'model-outage', reopens });
  if (unsent && (error instanceof DashboardStoredSessionMissingError || code === 'session-route-persistence-failed')) {
    return returned(text, { reopens });
  }
  return failed(text, { reopens, givesBack: unsent && !queued && words !== undefined });
}

function needsFreshSession(error: unknown, { dispatched, keepsStoredRoute }: SendSituation): boolean {
  if (error instanceof DashboardRequestTimeoutError || error instanceof DashboardRequestNotSentError) return false;
  const message = errorMessage(error);
  if (keepsStoredRoute && message.includes('invalid-session-route-record')) return false;
  return !(OWNER_NOT_READY.includes(message) && (keepsStoredRoute || !dispatched));
}
