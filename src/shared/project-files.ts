import { MIME_BY_EXT } from './media.ts';
import { decodeReadable } from './text-encoding.ts';

export interface DirectoryEntry {
  name: string;
  isDirectory: boolean;
}

/** Folders first, each group by name as people sort them. */
export function sortEntries(entries: readonly DirectoryEntry[], locale?: string): DirectoryEntry[] {
  const { compare } = new Intl.Collator(locale);
  return entries.toSorted((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || compare(a.name, b.name));
}

/** Bytes of a text file that are read unless the caller says otherwise. */
export const TEXT_LIMIT = 102_400;

/** The text of at most `maxBytes`, from a file's first bytes: one more than that, where it has them. */
export function textBeginning(bytes: Uint8Array, maxBytes: number): { content: string; truncated: boolean } {
  const truncated = bytes.length > maxBytes;
  return { content: decodeReadable(bytes.subarray(0, maxBytes), truncated), truncated };
}

const IMAGE_TYPES: typeof MIME_BY_EXT = { ...MIME_BY_EXT, '.ico': 'image/x-icon' };

/** By the end of its name; nothing for a file that isn't an image. */
export const imageTypeOf = (path: string): string | undefined =>
  IMAGE_TYPES[/\.\w+$/.exec(path)?.[0].toLowerCase() ?? ''];
