/** What the fields of a box's messages must be. Nothing is trimmed, repaired or given a default. */

const RESERVED_KEYS = ['__proto__', 'constructor', 'prototype'];

export function check(holds: unknown, message: string): asserts holds {
  if (!holds) throw new Error(message);
}

const matching =
  (form: RegExp) =>
  (value: unknown): value is string =>
    typeof value === 'string' && form.test(value);

export const isFilled = matching(/\S/);
export const isSkillId = matching(/^[a-z0-9-]+$/);
export const isVersion = matching(/^\d+\.\d+\.\d+$/);

/** As a box may write it, in either case. */
export const isSha256 = matching(/^[0-9a-f]{64}$/i);

/** As Quorvel writes it. */
export const isDigest = matching(/^[0-9a-f]{64}$/);

export const isDate = (value: unknown): value is string =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value));

export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;

/** A key that may stand in a configuration file without meaning anything else there. */
export const isSafeKey = (value: unknown): value is string =>
  isFilled(value) && !RESERVED_KEYS.includes(value) && !/[\r\n\0]/.test(value);

export function isHttpUrl(value: unknown): value is string {
  const url = isFilled(value) ? URL.parse(value) : null;
  return url !== null && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password;
}

export const isOneOf = <T extends string>(choices: readonly T[], value: unknown): value is T =>
  choices.includes(value as T);

/** Fit to stand in a header. */
export const isDeviceId = matching(/^[^\r\n\0]+$/);
