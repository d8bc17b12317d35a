/** For replies that name a thing in several ways. */

export type Fields = Record<string, unknown>;

/** The first of them that is a text, be it an empty one. */
export const firstText = (...values: unknown[]): string | undefined =>
  values.find((value) => typeof value === 'string');

export const trimmed = (...values: unknown[]): string => firstText(...values)?.trim() ?? '';

export const firstNumber = (...values: unknown[]): number | undefined =>
  values.find((value): value is number => Number.isFinite(value));
