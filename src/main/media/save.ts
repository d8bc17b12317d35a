import { copyFile, writeFile } from 'node:fs/promises';
import { bareFileName, MAX_MEDIA_BYTES, mediaPlace } from '../../shared/media.ts';
import { decodeDataUrl, findMediaFile } from './read.ts';

const DOWNLOAD_MS = 30_000;

/** Asks where to, and writes the media there. False when the user gave up; rejects when it can't be read or written. */
export async function saveMedia(
  source: string,
  name: string,
  askWhere: (name: string) => Promise<string | null>,
  isCurrent: () => boolean,
): Promise<boolean> {
  const write = await writerOf(source);
  if (!write) throw new Error('media-unavailable');
  const target = await askWhere(bareFileName(name, 'file'));
  if (!target || !isCurrent()) return false;
  await write(target);
  return true;
}

async function writerOf(source: string): Promise<((target: string) => Promise<void>) | undefined> {
  const place = mediaPlace(source);
  if (place === 'web' || place === 'embedded') {
    const bytes = place === 'web' ? await download(source) : decodeDataUrl(source)?.bytes;
    return bytes && ((target) => writeFile(target, bytes));
  }
  const file = await findMediaFile(source);
  return file && ((target) => copyFile(file.path, target));
}

async function download(address: string): Promise<Buffer | undefined> {
  const response = await fetch(address, { signal: AbortSignal.timeout(DOWNLOAD_MS) });
  if (!response.ok || !response.body) return undefined;
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body) {
    size += chunk.length;
    if (size > MAX_MEDIA_BYTES) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
