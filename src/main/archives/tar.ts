import { open } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { ArchiveError, asArchiveFailure } from './archive-error.ts';
import { createWriter, type Entry, type ExtractOptions, MOST_FILES } from './writer.ts';

const BLOCK = 512;
/** With the usual 16 or 64 KB, a large store waits longer for its next piece than for the work on it. */
export const PIECE = 1 << 19;
/** Headers, long names and padding. An archive of nothing else writes no byte, and could go on for hours. */
const MOST_BESIDE_FILES = 2 * MOST_FILES * 8 * BLOCK;

const KINDS = new Map<string, Entry['kind']>([
  ['file', 'file'],
  ['contiguous-file', 'file'],
  ['directory', 'folder'],
]);

export interface TarSource {
  bytes: AsyncIterable<Uint8Array>;
  isCompressed: boolean;
  /** Of all files together. */
  maxBytes: number;
  signal?: AbortSignal;
}

/** Opens a tar archive, compressed or not, while `work` runs. */
export async function withTarFile<T>(
  archive: string,
  work: (source: Pick<TarSource, 'bytes' | 'isCompressed'>) => Promise<T>,
): Promise<T> {
  await using file = await open(archive);
  const { buffer: start } = await file.read(Buffer.alloc(2), 0, 2, 0);
  const isCompressed = start[0] === 0x1f && start[1] === 0x8b;
  return await work({ bytes: file.createReadStream({ start: 0, highWaterMark: PIECE }), isCompressed });
}

/** Unpacks a tar archive, compressed or not, into the existing, empty folder `out`, which the caller removes after a rejection. */
export async function extractTar(archive: string, out: string, options: ExtractOptions = {}): Promise<void> {
  const { write, limit } = createWriter(out, options);
  await withTarFile(archive, (source) => readTar({ ...source, maxBytes: limit, signal: options.signal }, write));
}

/** Hands over each entry in turn. Rejects in the end for an archive that isn't whole, whatever was taken from it. */
export async function readTar(source: TarSource, take: (entry: Entry) => Promise<void>): Promise<void> {
  const { default: tar } = await import('tar-stream');
  const { bytes, isCompressed, maxBytes, signal } = source;
  const entries = tar.extract();
  let length = 0;
  let lastBlock = Buffer.alloc(0);

  async function* counted(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      length += chunk.length;
      if (length > maxBytes + MOST_BESIDE_FILES) throw new ArchiveError('archive-too-large');
      lastBlock = Buffer.concat([lastBlock, chunk.subarray(-BLOCK)]).subarray(-BLOCK);
      yield chunk;
    }
  }

  async function takeAll(): Promise<number> {
    let end = 0;
    for await (const entry of entries) {
      const { name, type, size, mode, mtime } = entry.header;
      const read = () => entry as AsyncIterable<Uint8Array>;
      await take({ name, kind: KINDS.get(type) ?? 'other', size, executable: (mode & 0o100) !== 0, mtime, read });
      end = entry.offset + BLOCK + (type === 'directory' ? 0 : Math.ceil(size / BLOCK) * BLOCK);
    }
    return end;
  }

  const sink = entries as unknown as NodeJS.WritableStream;
  const reading = isCompressed
    ? pipeline(bytes, createGunzip({ chunkSize: PIECE }), counted, sink, { signal })
    : pipeline(bytes, counted, sink, { signal });
  // Both are waited for: nothing may still be written when the caller removes the folder.
  const [taken, read] = await Promise.allSettled([takeAll(), reading]);
  if (taken.status === 'rejected') throw asArchiveFailure(taken.reason, signal);
  if (read.status === 'rejected') throw asArchiveFailure(read.reason, signal);
  // Cut between two entries, it lacks only its closing block of zeros.
  if (length < taken.value + BLOCK || lastBlock.some(Boolean)) throw new ArchiveError('archive-damaged');
}
