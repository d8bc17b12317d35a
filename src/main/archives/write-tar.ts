import { createWriteStream } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { PIECE } from './tar.ts';
import type { Entry } from './writer.ts';

export type AddEntry = (entry: Omit<Entry, 'read' | 'executable'> & Partial<Entry>) => Promise<void>;

/**
 * Writes a new tar archive that only its owner can read, and has it on the disk when it resolves. `fill` awaits each
 * entry that it adds. After a rejection the caller removes the file.
 */
export async function writeTar(
  file: string,
  { isCompressed }: { isCompressed: boolean },
  fill: (add: AddEntry) => Promise<void>,
): Promise<void> {
  const { default: tar } = await import('tar-stream');
  const pack = tar.pack({ highWaterMark: PIECE });
  const packed = inPieces(pack as AsyncIterable<Uint8Array>);
  const target = createWriteStream(file, { flags: 'wx', mode: 0o600, flush: true });
  // What is packed lies on the disk for minutes, or is compressed already: speed counts.
  const writing = isCompressed
    ? pipeline(packed, createGzip({ level: 1, chunkSize: PIECE }), target)
    : pipeline(packed, target);

  async function add({ name, kind, size, executable, mtime, read }: Parameters<AddEntry>[0]): Promise<void> {
    const mode = executable || kind === 'folder' ? 0o700 : 0o600;
    const header = { name, size, mode, mtime, type: kind === 'folder' ? 'directory' : 'file' } as const;
    if (kind === 'folder') pack.entry(header);
    else if (read && size > PIECE) await pipeline(read(), pack.entry(header) as unknown as NodeJS.WritableStream);
    else {
      const { promise, resolve, reject } = Promise.withResolvers<void>();
      pack.entry(header, read ? await buffer(read()) : '', (error) => (error ? reject(error) : resolve()));
      await promise;
    }
  }

  async function fillWhole(): Promise<void> {
    try {
      await fill(add);
      pack.finalize();
    } catch (error) {
      pack.destroy(error as Error);
      throw error;
    }
  }

  const [filled, written] = await Promise.allSettled([fillWhole(), writing]);
  // A full disk breaks off the entry too, which knows nothing of the reason.
  const failure = [written, filled].find((it) => it.status === 'rejected' && 'syscall' in Object(it.reason)) ?? filled;
  if (failure.status === 'rejected') throw failure.reason;
  if (written.status === 'rejected') throw written.reason;
}

/** Thousands of small files would each have the compressor start three times. */
async function* inPieces(chunks: AsyncIterable<Uint8Array>): AsyncIterable<Uint8Array> {
  let held: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of chunks) {
    held.push(chunk);
    length += chunk.length;
    if (length < PIECE) continue;
    yield Buffer.concat(held);
    [held, length] = [[], 0];
  }
  yield Buffer.concat(held);
}
