/** Readers for JSON from another machine, in which any value may be missing or of the wrong type. */
import { isRecord } from '../../../shared/record.ts';

export type Fields = Record<string, unknown>;

export const fields = (value: unknown): Fields => (isRecord(value) ? value : {});

export const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The first of them that is a text, be it an empty one. */
export const firstText = (...values: unknown[]): string | undefined =>
  values.find((value) => typeof value === 'string');

export const trimmed = (...values: unknown[]): string => firstText(...values)?.trim() ?? '';

export const firstNumber = (...values: unknown[]): number | undefined =>
  values.find((value): value is number => Number.isFinite(value));
