import { mkdir, open } from 'node:fs/promises';
import { join } from 'node:path';
import { ArchiveError } from './archive-error.ts';
import { entrySegments } from './entry-path.ts';

const MOST_BYTES = 1 << 30;
export const MOST_FILES = 10_000;

export interface ExtractOptions {
  /** Of all files together. It can only lower `MOST_BYTES`. */
  maxBytes?: number;
  signal?: AbortSignal;
  /** What a zip marks as a program may be run by its owner, as it always may from a tar. */
  keepsExecutable?: boolean;
}

export interface Entry {
  name: string;
  kind: 'file' | 'folder' | 'other';
  /** What the archive claims. */
  size: number;
  executable?: boolean;
  mtime?: Date;
  read(): AsyncIterable<Uint8Array>;
}

/** Writes the entries of one archive, in turn, into an empty folder. It makes no link, so it follows none. */
export function createWriter(out: string, { maxBytes = MOST_BYTES, signal }: ExtractOptions) {
  const limit = Math.min(maxBytes, MOST_BYTES);
  const folders = new Set<string>();
  const total = { entries: 0, files: 0, claimed: 0, written: 0 };

  async function makeFolders(segments: string[]): Promise<void> {
    let path = out;
    for (const name of segments) {
      path = join(path, name);
      if (folders.has(path)) continue;
      if (folders.add(path).size > MOST_FILES) throw new ArchiveError('archive-too-many-files');
      await mkdir(path, { recursive: true });
    }
  }

  async function writeFile(entry: Entry, segments: string[]): Promise<void> {
    total.claimed += entry.size;
    if (total.claimed > limit) throw new ArchiveError('archive-too-large');
    if (++total.files > MOST_FILES) throw new ArchiveError('archive-too-many-files');
    await makeFolders(segments.slice(0, -1));
    await using file = await open(join(out, ...segments), 'wx', entry.executable ? 0o700 : 0o600);
    for await (const chunk of entry.read()) {
      signal?.throwIfAborted();
      total.written += chunk.length;
      if (total.written > limit) throw new ArchiveError('archive-too-large');
      await file.appendFile(chunk);
    }
  }

  async function write(entry: Entry): Promise<void> {
    signal?.throwIfAborted();
    const segments = entrySegments(entry.name);
    if (!segments || entry.kind === 'other') throw new ArchiveError('archive-unsafe-entry', { entry: entry.name });
    // One folder may be named again and again.
    if (++total.entries > 2 * MOST_FILES) throw new ArchiveError('archive-too-many-files');
    try {
      await (entry.kind === 'folder' ? makeFolders(segments) : writeFile(entry, segments));
    } catch (cause) {
      const isNamedTwice = ['EEXIST', 'EISDIR', 'ENOTDIR'].includes((cause as NodeJS.ErrnoException).code ?? '');
      throw isNamedTwice ? new ArchiveError('archive-damaged', { entry: entry.name, cause }) : cause;
    }
  }

  return { write, limit };
}
