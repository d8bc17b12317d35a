import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { isDiskFull, stageFile } from '../../roots/index.ts';
import { EngineFileError } from './file-error.ts';
import { type FileImage, linkTarget, removeLeftovers, swapIn } from './publish.ts';
import { settledBytes } from './settled-read.ts';

const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
const ATTEMPTS = 5;

/**
 * The one way to change a file that the engine or the user writes too. `edit` gets the present text (nothing when there
 * is no file) and gives the new one, or nothing to leave the file alone. When somebody else writes meanwhile it is asked
 * again with their text, so it must be free of effects; whoever writes without end makes this fail with "file-changed".
 * True when the file was written.
 */
export function changeSharedFile(file: string, edit: (text: string | undefined) => string | undefined): boolean {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    const before = settledBytes(file);
    const text = before && sharedText(before, file);
    const next = edit(text);
    if (next === undefined || next === text) return false;
    if (publishIfUnchanged(file, before, next)) return true;
  }
  throw new EngineFileError('file-changed', { file });
}

/** One attempt to publish a text that was made from `before`; false when the file isn't that any more. */
export function publishIfUnchanged(file: string, before: FileImage, text: string): boolean {
  try {
    mkdirSync(dirname(file), { recursive: true });
    const target = linkTarget(file);
    removeLeftovers(dirname(target));
    return swapIn(stageFile(target, text), target, before);
  } catch (error) {
    throw isDiskFull(error) ? new EngineFileError('disk-full', { file }) : error;
  }
}

/** Text in another encoding would be lost by writing it back, so it stops the change. */
export function sharedText(bytes: Uint8Array, file: string): string {
  try {
    return utf8.decode(bytes);
  } catch {
    const text = new TextDecoder().decode(bytes);
    throw new EngineFileError('file-not-utf8', {
      file,
      line: text.slice(0, text.indexOf('\uFFFD')).split('\n').length,
    });
  }
}
