import { statSync } from 'node:fs';
import { pause } from '../../../platform/files/index.ts';
import { EngineFileError } from './file-error.ts';
import { type FileImage, fileBytes, isOwnWrite, sameImage } from './publish.ts';

/** A program that saves in place leaves the file empty or cut for up to some 30 ms. */
const BETWEEN_READINGS_MS = 40;
const FRESH_MS = 200;
const MOST_READINGS = 15;

/**
 * The bytes of a file that nobody is in the middle of saving; a change built on half a file would throw the other half
 * away. It waits, a moment and only then, when the file is empty or another program has just written it.
 */
export function settledBytes(file: string): FileImage {
  let previous: FileImage;
  for (let reading = 1; reading <= MOST_READINGS; reading += 1) {
    const bytes = fileBytes(file);
    if (!bytes) return undefined;
    const agrees = sameImage(bytes, previous);
    const age = Date.now() - (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0);
    const isFresh = Math.abs(age) < FRESH_MS;
    // Two empty readings prove little: the other program may still be making its text.
    if (bytes.length === 0 ? agrees && !isFresh : agrees || !isFresh || isOwnWrite(file, bytes)) return bytes;
    previous = bytes;
    pause(BETWEEN_READINGS_MS);
  }
  throw new EngineFileError('file-changed', { file });
}
