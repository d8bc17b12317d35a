import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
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
  const pack = tar.pack();
  const packed = pack as AsyncIterable<Uint8Array>;
  const target = createWriteStream(file, { flags: 'wx', mode: 0o600, flush: true });
  // What is packed lies on the disk for minutes, or is compressed already: speed counts.
  const writing = isCompressed ? pipeline(packed, createGzip({ level: 1 }), target) : pipeline(packed, target);

  async function add({ name, kind, size, executable, mtime, read }: Parameters<AddEntry>[0]): Promise<void> {
    const mode = executable || kind === 'folder' ? 0o700 : 0o600;
    const entry = pack.entry({ name, size, mode, mtime, type: kind === 'folder' ? 'directory' : 'file' });
    if (kind !== 'folder') await pipeline(read?.() ?? [], entry as unknown as NodeJS.WritableStream);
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
