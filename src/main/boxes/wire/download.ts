import { createHash } from 'node:crypto';
import { open, rm } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { check } from './fields.ts';
import { askBox, type BoxRequest, isSuccess } from './http.ts';

interface ArchiveDownload extends BoxRequest {
  /** As the box announced them. */
  bytes: number;
  sha256: string;
  /** Must not exist. The caller removes it, also after a failure. */
  file: string;
  current: () => boolean;
}

/** After the computer's sleep nothing else tells that a line is dead. */
const SILENCE_MS = 30_000;
/** The network takes a while to come back, and the next synchronisation is an hour away. */
const TRIES = 12;
const PAUSE_MS = 5000;
const BROKEN_OFF = /^(?:ECONN(?:RESET|REFUSED|ABORTED)|ETIMEDOUT|EPIPE|E(?:NET|HOST)(?:UNREACH|DOWN))$/;

/**
 * Streams an archive to the disk, anew if the line breaks; true when it is the announced one. Throws "response-invalid",
 * "size-exceeded", "cancelled", or what the connection failed with.
 */
export async function downloadArchive(asked: ArchiveDownload): Promise<boolean> {
  for (let tries = 1; ; tries++) {
    try {
      return await download(asked);
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      if (asked.signal.aborted || !BROKEN_OFF.test(code) || tries === TRIES) throw error;
    }
    await rm(asked.file, { force: true });
    await wait(PAUSE_MS, undefined, { signal: asked.signal });
  }
}

async function download({ bytes, sha256, file, current, ...asked }: ArchiveDownload): Promise<boolean> {
  const reply = await askBox(asked);
  reply.setTimeout(SILENCE_MS, () => reply.destroy(Object.assign(new Error('silent'), { code: 'ETIMEDOUT' })));
  try {
    check(isSuccess(reply) && reply.headers['content-length'] === String(bytes), 'response-invalid');
    await using archive = await open(file, 'wx', 0o600);
    const hash = createHash('sha256');
    let received = 0;
    for await (const chunk of reply) {
      received += chunk.length;
      check(received <= bytes, 'size-exceeded');
      check(current(), 'cancelled');
      hash.update(chunk);
      await archive.appendFile(chunk);
    }
    return received === bytes && hash.digest('hex') === sha256.toLowerCase();
  } finally {
    reply.destroy();
  }
}
