import { isRecord } from '../../../shared/record.ts';
import { createFileOnce } from '../../roots/index.ts';
import { digest } from './digest.ts';

/** What a JSON text holds; nothing when it is damaged or half edited, and the caller decides what that means. */
export function parseJson(text: string | undefined): unknown {
  if (text === undefined) return undefined;
  try {
    return JSON.parse(text.replace(/^\uFEFF/, '')); // Some editors begin a file with this mark.
  } catch {
    return undefined;
  }
}

/** The object that a JSON text holds; nothing for any other text. */
export function parseJsonObject(text: string | undefined): Record<string, unknown> | undefined {
  const value = parseJson(text);
  return isRecord(value) ? value : undefined;
}

/** Keeps a text that can't be read beside its file, once, so that a new file may take its place. */
export function setAside(file: string, text: string): string {
  const copy = `${file}.damaged-${digest(text).slice(0, 12)}`;
  createFileOnce(copy, text);
  return copy;
}
