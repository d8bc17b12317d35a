import { access, constants, readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { extname, isAbsolute, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { MAX_MEDIA_BYTES, MIME_BY_EXT } from '../../shared/media.ts';

/** The readable file that an answer means by `source`, which may begin with "~" or be a file address. */
export async function findMediaFile(source: string): Promise<{ path: string; size: number } | undefined> {
  try {
    const written = /^file:/i.test(source) ? fileURLToPath(source) : source;
    const path = /^~[\\/]/.test(written) ? join(homedir(), written.slice(2)) : written;
    if (!isAbsolute(path)) return undefined;
    await access(path, constants.R_OK);
    const found = await stat(path);
    return found.isFile() ? { path, size: found.size } : undefined;
  } catch {
    return undefined; // Answers name many files that are not on this machine.
  }
}

export async function mediaFileExists(source: string): Promise<boolean> {
  return (await findMediaFile(source)) !== undefined;
}

/** Null when the file can't be read, or is too large to be handed to the page. */
export async function readMediaAsDataUrl(source: string): Promise<string | null> {
  const file = await findMediaFile(source);
  if (!file || file.size > MAX_MEDIA_BYTES) return null;
  const type = MIME_BY_EXT[extname(file.path).toLowerCase()] ?? 'application/octet-stream';
  return readFile(file.path, 'base64').then(
    (bytes) => `data:${type};base64,${bytes}`,
    () => null, // It went between the look and the read.
  );
}

export function decodeDataUrl(source: string): { mime: string; bytes: Buffer } | undefined {
  const [head, mime = '', options = ''] = /^data:([^;,]*)([^,]*),/i.exec(source) ?? [];
  if (!head) return undefined;
  const body = source.slice(head.length);
  const bytes = /;base64$/i.test(options) ? Buffer.from(body, 'base64') : unescapeBuffer(body);
  return bytes.length > 0 && bytes.length <= MAX_MEDIA_BYTES ? { mime: mime.toLowerCase(), bytes } : undefined;
}

function unescapeBuffer(text: string): Buffer {
  const byteOf = (_: string, hex: string) => String.fromCharCode(Number.parseInt(hex, 16));
  return Buffer.from(
    Buffer.from(text)
      .toString('latin1')
      .replace(/%([\da-f]{2})/gi, byteOf),
    'latin1',
  );
}
