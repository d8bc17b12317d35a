import type { DashboardStatus } from '../../../shared/dashboard/status.ts';
import { t } from '../../i18n/index.ts';
import { refusalOf } from '../../refusal.ts';
import { orgStartRefusalText } from './organization.ts';

/** The engine refused a prompt because its session is busy. The page's queue tries again. */
export class ContinuousChatBusyError extends Error {
  constructor() {
    super(t('errors.stillWorking'));
    this.name = 'ContinuousChatBusyError';
  }
}

/** A queued prompt was not sent, as its stored session could not be resumed. The page's queue waits for the user. */
export class QueuedSessionResumeNotSubmittedError extends Error {
  constructor(message: string) {
    super(message);
    this.name = 'QueuedSessionResumeNotSubmittedError';
  }
}

/** Whether a send failed because a turn is still running. */
export function isContinuousChatBusy(error: unknown, engineTurnRunning: boolean): boolean {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  if (code === 4009 || (code === 4092 && engineTurnRunning)) return true;
  return /session[ _-]busy/i.test(String(message ?? ''));
}

/** How long to wait before the next try after so many refusals; nothing when it is the user's turn to decide. */
export function busyRetryDelay(failures: number): number | undefined {
  return failures <= 3 ? failures * 750 : undefined;
}

/** The wording of a message that did not go out. */
export function sendFailureText(error: unknown): string {
  const message = messageOf(error).trim();
  return signedOutText(message) ?? (message || t('errors.sendFailed'));
}

/** The wording of a start whose reason is known: nobody pays, or the conversations can't be read. */
export function startRefusalText({ error, orgReasons, ruinedStore, signedOut }: DashboardStatus): string | undefined {
  if (signedOut) return t('errors.signedOut');
  if (ruinedStore) return t('errors.ruinedStore.title'); // what to do stands above the window
  return error === 'managed-credential-unavailable'
    ? t('errors.relayUnconfirmed')
    : orgStartRefusalText(error, orgReasons);
}

/** The wording of a failure whose cure is to sign in; nothing for any other. */
export function signedOutText(error: unknown): string | undefined {
  const message = messageOf(error);
  if (/\blogin-required\b/i.test(message)) return t('errors.signedOut');
  if (message.includes('root-locked')) return t('errors.accountSignedOut');
  return undefined;
}

const messageOf = (error: unknown): string => (error instanceof Error ? refusalOf(error) : String(error ?? ''));
