import { isRecord } from '../../shared/record.ts';

/** Also false for the same fields in another order. */
export const sameJson = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** One text for the same value, whatever the order of its keys. */
export function sortedJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(sortedJson).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  const keys = Object.keys(value).filter((key) => value[key] !== undefined);
  return `{${keys
    .sort()
    .map((key) => `${JSON.stringify(key)}:${sortedJson(value[key])}`)
    .join(',')}}`;
}
