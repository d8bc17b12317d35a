import { isRecord } from '../../shared/record.ts';

export function parseJson(text: string | null): unknown {
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined; // Stored JSON may be damaged; callers treat it like a missing value.
  }
}

/** The members of an object, none for anything else. */
export const fields = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});

export const text = (value: unknown): string => (typeof value === 'string' ? value : '');
