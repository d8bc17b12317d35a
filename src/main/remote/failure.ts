import type { RemoteFailureCode } from '../../shared/engine/remote-failure.ts';
import { FULL_DISK } from '../../shared/full-disk.ts';
import { DEFAULT_ACTIVE_LOCALE, t } from '../../shared/i18n/index.ts';

type Values = Record<string, string | number>;

let locale = (): string => DEFAULT_ACTIVE_LOCALE;

/** The user's language belongs to the application, so it is handed in from above. */
export function explainRemoteErrorsIn(language: () => string): void {
  locale = language;
}

export const userLocale = (): string => locale();

export const remoteText = <Key extends string>(key: Key, values?: Values) => t(`remote.${key}`, locale(), values);

/** Why an engine on another machine didn't do what was asked. The message is for the user, in their language. */
export class RemoteError extends Error {
  readonly code: RemoteFailureCode;

  constructor(code: RemoteFailureCode, values?: Values, words = `failures.${code}`) {
    // Left in the system's words, it would be taken for this computer's.
    const isDiskFull = FULL_DISK.test(String(values?.reason ?? values?.text));
    super(remoteText(isDiskFull ? 'diskFull' : words, values));
    this.code = code;
  }
}

export const saysUnknownProfile = (said: string): boolean => /profile not found|unknown profile/i.test(said);

interface Rejection {
  statusCode: number;
  /** The engine's own code, which also says that it wrote nothing. */
  rejectionCode?: string;
  /** It has no such route at all. */
  routeAbsent?: boolean;
}

/** The engine answered, with a status that isn't a success. */
export class RemoteRequestError extends RemoteError {
  override readonly name = 'RemoteRequestError';
  readonly statusCode: number;
  readonly rejectionCode?: string;
  readonly routeAbsent: boolean;

  constructor(
    code: RemoteFailureCode,
    { statusCode, rejectionCode, routeAbsent = false }: Rejection,
    values?: Values,
    words?: string,
  ) {
    super(code, { status: statusCode, ...values }, words);
    this.statusCode = statusCode;
    this.rejectionCode = rejectionCode;
    this.routeAbsent = routeAbsent;
  }
}

/** What a proxy says while the engine behind it is away, be it for a restart. */
export const saysEngineIsAway = (statusCode: number | undefined): boolean =>
  statusCode !== undefined && [502, 503, 504].includes(statusCode);

/** A refused key never leads to another road: what that one answers would hide the refusal. */
export const shouldUseLegacyRemoteFallback = (error: unknown): boolean =>
  !(error instanceof RemoteRequestError && [401, 403].includes(error.statusCode));
