/** Readers for what comes from elsewhere, in which any value may be missing or of another type. */

/** Whether the value is an object with named fields: neither null nor a list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The value's fields; none when it is no record. */
export const fieldsOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});

/** The list's items; none when it is no list. */
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The value if it is a text, be it an empty one. */
export const ifText = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);

/** The value if it is a text, else an empty one. */
export const textOf = (value: unknown): string => ifText(value) ?? '';

/** The texts of a list; none when it is no list. */
export const textsOf = (value: unknown): string[] => listOf(value).filter((item) => typeof item === 'string');

/** What a JSON text holds; nothing when it is none, like plain output or a damaged file. */
export function jsonOf(text: unknown, revive?: Parameters<typeof JSON.parse>[1]): unknown {
  try {
    return typeof text === 'string' ? JSON.parse(text, revive) : undefined;
  } catch {
    return undefined;
  }
}
