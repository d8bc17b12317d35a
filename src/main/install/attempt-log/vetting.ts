/*
 * Reduces what an attempt records to values of a known shape. `vetFields` walks the names in
 * `CHECKS`, not those it is handed, so an unlisted field is dropped along with one whose value
 * fails its check. A target that doesn't fit its pattern becomes 'unknown', and so does an error
 * that is no `RunFailure`.
 */
import type { RunFailureCode } from '../../../shared/engine/update.ts';
import { RunFailure } from '../run-failure.ts';

type Fields = Record<string, unknown>;

const CHECKS: Record<string, (value: unknown) => boolean> = {
  code: (value) => value === null || Number.isInteger(value),
  signal: (value) => value === null || (typeof value === 'string' && /^[A-Z0-9]{1,16}$/.test(value)),
  usable: (value) => typeof value === 'boolean',
  step: (value) => Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 7,
  spawnCode: (value) => ['ENOENT', 'EACCES', 'EPERM', 'ENOTDIR'].includes(value as string),
};

/** Keeps the fields whose values can't carry a secret. */
export function vetFields(fields: Fields): Fields {
  return Object.fromEntries(
    Object.keys(CHECKS)
      .filter((name) => name in fields && CHECKS[name]?.(fields[name]))
      .map((name) => [name, fields[name]]),
  );
}

export function vetTarget(target: string): string {
  return /^[a-z0-9][\w./-]{0,100}$/i.test(target) ? target : 'unknown';
}

const CAUSES: Partial<Record<RunFailureCode, string>> = {
  'not-installed': 'not-installed',
  'backend-update-in-progress': 'busy',
  'backend-runtime-not-clean': 'ownership-unverified',
  'backend-locker-cleanup-unverified': 'ownership-unverified',
  'program-missing': 'startup-failed',
  unexpected: 'unknown',
};

/** One word for why a run ended. */
export function fixedCause(error: unknown): string {
  // A code without an entry goes through unchanged: 'disk-full' stays 'disk-full', while
  // 'backend-update-in-progress' becomes 'busy'.
  return error instanceof RunFailure ? (CAUSES[error.code] ?? error.code) : 'unknown';
}
