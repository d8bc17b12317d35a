import { open } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { ArchiveError, asArchiveFailure } from './archive-error.ts';
import { createWriter, type Entry, type ExtractOptions, MOST_FILES } from './writer.ts';

const BLOCK = 512;
/** Headers, long names and padding. An archive of nothing else writes no byte, and could go on for hours. */
const MOST_BESIDE_FILES = 2 * MOST_FILES * 8 * BLOCK;

const KINDS = new Map<string, Entry['kind']>([
  ['file', 'file'],
  ['contiguous-file', 'file'],
  ['directory', 'folder'],
]);

/** Unpacks a tar archive, compressed or not, into the existing, empty folder `out`, which the caller removes after a rejection. */
export async function extractTar(archive: string, out: string, options: ExtractOptions = {}): Promise<void> {
  const { default: tar } = await import('tar-stream');
  const { write, limit } = createWriter(out, options);
  await using file = await open(archive);
  const { buffer: start } = await file.read(Buffer.alloc(2), 0, 2, 0);
  const bytes = file.createReadStream({ start: 0 });
  const entries = tar.extract();
  let length = 0;
  let lastBlock = Buffer.alloc(0);

  async function* counted(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      length += chunk.length;
      if (length > limit + MOST_BESIDE_FILES) throw new ArchiveError('archive-too-large');
      lastBlock = Buffer.concat([lastBlock, chunk.subarray(-BLOCK)]).subarray(-BLOCK);
      yield chunk;
    }
  }

  async function writeAll(): Promise<number> {
    let end = 0;
    for await (const entry of entries) {
      const { name, type, size, mode } = entry.header;
      const read = () => entry as AsyncIterable<Uint8Array>;
      await write({ name, kind: KINDS.get(type) ?? 'other', size, executable: (mode & 0o100) !== 0, read });
      end = entry.offset + BLOCK + (type === 'directory' ? 0 : Math.ceil(size / BLOCK) * BLOCK);
    }
    return end;
  }

  const sink = entries as unknown as NodeJS.WritableStream;
  const { signal } = options;
  const isCompressed = start[0] === 0x1f && start[1] === 0x8b;
  const reading = isCompressed
    ? pipeline(bytes, createGunzip(), counted, sink, { signal })
    : pipeline(bytes, counted, sink, { signal });
  // Both are waited for: nothing may still be written when the caller removes the folder.
  const [written, read] = await Promise.allSettled([writeAll(), reading]);
  if (written.status === 'rejected') throw asArchiveFailure(written.reason, signal);
  if (read.status === 'rejected') throw asArchiveFailure(read.reason, signal);
  // Cut between two entries, it lacks only its closing block of zeros.
  if (length < written.value + BLOCK || lastBlock.some(Boolean)) throw new ArchiveError('archive-damaged');
}
