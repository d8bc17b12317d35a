import { isRecord, textOf } from '../../../../shared/record.ts';

export type Payload = Readonly<Record<string, unknown>>;

/** The text of the first key that has one. */
export function textFromPayload(payload: Payload, ...keys: string[]): string {
  for (const key of keys) {
    const text = readText(payload[key]);
    if (text !== '') return text;
  }
  return '';
}

export const trimmedText = (payload: Payload, key: string): string => textOf(payload[key]).trim();

/** Texts come as they are, as numbers, or as lists of parts with a `text` each. */
export function readText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (typeof value === 'number') return String(value);
  if (Array.isArray(value)) return value.map(readText).join('');
  return isRecord(value) ? readText(value.text ?? value.content) : '';
}

/** The same text for the same value, whatever the order of its keys; empty for an absent value. */
export function stableStringify(value: unknown): string {
  if (value === undefined || value === null) return '';
  return JSON.stringify(value, (_key, part: unknown) =>
    isRecord(part) ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1))) : part,
  );
}

export const finiteNumber = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;
