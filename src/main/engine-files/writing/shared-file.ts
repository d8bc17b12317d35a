import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { stageFile } from '../../roots/index.ts';
import { type FileImage, fileBytes, linkTarget, removeLeftovers, swapIn } from './publish.ts';

const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
const ATTEMPTS = 5;

/**
 * The one way to change a file that the engine or the user writes too. `edit` gets the present text (nothing when there
 * is no file) and gives the new one, or nothing to leave the file alone. When somebody else writes meanwhile it is asked
 * again with their text, so it must be free of effects; whoever writes without end makes this throw "file-changed".
 * True when the file was written.
 */
export function changeSharedFile(file: string, edit: (text: string | undefined) => string | undefined): boolean {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    const before = fileBytes(file);
    const text = before && sharedText(before);
    const next = edit(text);
    if (next === undefined || next === text) return false;
    if (publishIfUnchanged(file, before, next)) return true;
  }
  throw new Error('file-changed');
}

/** One attempt to publish a text that was made from `before`; false when the file isn't that any more. */
export function publishIfUnchanged(file: string, before: FileImage, text: string): boolean {
  mkdirSync(dirname(file), { recursive: true });
  const target = linkTarget(file);
  removeLeftovers(dirname(target));
  return swapIn(stageFile(target, text), target, before);
}

/** Text in another encoding would be lost by writing it back, so it stops the change. */
export function sharedText(bytes: Uint8Array): string {
  try {
    return utf8.decode(bytes);
  } catch {
    throw new Error('file-not-utf8');
  }
}
