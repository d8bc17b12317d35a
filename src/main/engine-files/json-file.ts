import { createFileOnce } from '../roots/index.ts';
import { digest } from './digest.ts';
import { isMapping } from './yaml/document.ts';

/** The object that a JSON text holds; nothing for any other text. */
export function parseJsonObject(text: string | undefined): Record<string, unknown> | undefined {
  if (text === undefined) return undefined;
  try {
    const value: unknown = JSON.parse(text);
    return isMapping(value) ? value : undefined;
  } catch {
    // Damaged or half edited: the caller decides what that means.
    return undefined;
  }
}

/** Keeps a text that can't be read beside its file, once, so that a new file may take its place. */
export function setAside(file: string, text: string): string {
  const copy = `${file}.damaged-${digest(text).slice(0, 12)}`;
  createFileOnce(copy, text);
  return copy;
}
