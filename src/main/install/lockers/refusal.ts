export type RefusalStage =
  | 'program-objects'
  | 'inventory-command'
  | 'inventory-decode'
  | 'authorization'
  | 'captured-identity'
  | 'signal-recheck'
  | 'signal'
  | 'exit-observation';

const ERRNOS = ['ENOENT', 'EACCES', 'EPERM', 'ENOTDIR', 'ELOOP'] as const;

export type RefusalCause =
  | (typeof ERRNOS)[number]
  | 'unknown'
  | 'query-failed'
  | 'timeout'
  | 'invalid-output'
  | 'unresolved-path'
  | 'unproved-candidate'
  | 'identity-changed'
  | 'survivor'
  | 'signal-failed';

/** Notes what a cleanup couldn't do or prove, and gives the error for a caller that can't go on. */
export type Refuse = (stage: RefusalStage, cause: RefusalCause) => Error;

/** A system's error in one of our own words. */
export function causeOf(error: unknown, fallback: RefusalCause): RefusalCause {
  const { code, killed } = error as { code?: unknown; killed?: boolean };
  return ERRNOS.find((errno) => errno === code) ?? (code === 'ETIMEDOUT' || killed ? 'timeout' : fallback);
}
