import { DASHBOARD_ERROR } from '../../../../shared/dashboard/protocol.ts';
import { DashboardRequestTimeoutError } from '../../../../shared/dashboard/socket.ts';
import type { LocalBackendFailure } from '../../../../shared/engine/local-failure.ts';
import { t } from '../../../i18n/index.ts';
import { refusalOf } from '../../../refusal.ts';

/** The conversation can't be resumed, so the message didn't go out. */
export class DashboardStoredSessionMissingError extends Error {
  /** The engine's store certainly has no such conversation. */
  readonly confirmedMissingRow: boolean;

  constructor(cause: unknown) {
    super(t('errors.conversationMissing'), { cause });
    this.name = 'DashboardStoredSessionMissingError';
    this.confirmedMissingRow = errorCode(cause) === DASHBOARD_ERROR.storedSessionMissing;
  }
}

export class DashboardContextFolderUnavailableError extends Error {
  readonly folder: string;

  constructor(folder: string) {
    super('context-folder-unavailable');
    this.name = 'DashboardContextFolderUnavailableError';
    this.folder = folder;
  }
}

/** The engine on this machine didn't start. Its message is the text for the user. */
export class LocalDashboardStartupError extends Error {
  readonly failure: LocalBackendFailure;

  constructor(failure: LocalBackendFailure, message: string, cause?: unknown) {
    super(message, { cause });
    this.name = 'LocalDashboardStartupError';
    this.failure = failure;
  }
}

/** The engine answered, so the failure is no reason to try another road. */
export class DashboardReachableError extends Error {}

export function errorCode(error: unknown): unknown {
  return (error as { code?: unknown } | null | undefined)?.code;
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? refusalOf(error) : String(error);
}

/** The runtime session is gone. A time-out never says so, whatever its text. */
export function isDashboardSessionNotFoundError(error: unknown): boolean {
  if (error instanceof DashboardRequestTimeoutError) return false;
  const codes: unknown[] = [undefined, DASHBOARD_ERROR.sessionNotFound, DASHBOARD_ERROR.sessionNotFoundToo];
  return codes.includes(errorCode(error)) && /^session not found\b/i.test(errorMessage(error).trim());
}

/** The engine's refusal of an answer that it no longer waits for. */
export const nobodyWaits = (error: unknown): boolean =>
  errorCode(error) === DASHBOARD_ERROR.busy || /no pending answer request/i.test(errorMessage(error));
