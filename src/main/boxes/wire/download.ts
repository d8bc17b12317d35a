import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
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

/**
 * Streams an archive to the disk; true when it is the announced one. Throws "response-invalid", "size-exceeded",
 * "cancelled", or what the connection failed with.
 */
export async function downloadArchive({ bytes, sha256, file, current, ...asked }: ArchiveDownload): Promise<boolean> {
  const reply = await askBox(asked);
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
