import type { Stats } from 'node:fs';
import { open, readFile, stat } from 'node:fs/promises';
import { MAX_MEDIA_BYTES } from '../../shared/media.ts';
import { imageTypeOf, TEXT_LIMIT, textBeginning } from '../../shared/project-files.ts';

/** Opening a pipe would wait for its other end, and hold up every other file meanwhile. */
async function statFile(path: string): Promise<Stats> {
  const found = await stat(path);
  if (!found.isFile()) throw new Error('not a file');
  return found;
}

/** The beginning of a text file; null when it can't be read. */
export async function readTextFile(path: string, maxBytes = TEXT_LIMIT) {
  try {
    await statFile(path);
    await using file = await open(path);
    const buffer = Buffer.alloc(maxBytes + 1);
    let length = 0;
    while (length < buffer.length) {
      const { bytesRead } = await file.read(buffer, length, buffer.length - length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    return textBeginning(buffer.subarray(0, length), maxBytes);
  } catch {
    return null; // gone, a folder, or not ours to read: the viewer says the same to all of them
  }
}

/** An image as a data URL; null when it isn't one, is too large or can't be read. */
export async function readImageFile(path: string): Promise<string | null> {
  const type = imageTypeOf(path);
  try {
    if (!type || (await statFile(path)).size > MAX_MEDIA_BYTES) return null;
    return `data:${type};base64,${await readFile(path, 'base64')}`;
  } catch {
    return null; // as above
  }
}
