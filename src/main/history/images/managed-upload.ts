import { constants } from 'node:fs';
import { type FileHandle, lstat, open, realpath } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { type ImageAttachment, MAX_IMAGE_INPUT_BYTES } from '../../../shared/chat/attachment.ts';

const IMAGE_MIME_BY_EXT: Record<string, string> = {
  '.gif': 'image/gif',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
};

const OPEN_FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/**
 * An image that the engine stored for a prompt. Nothing unless the path is itself a whole, ordinary image file: no
 * link, no second name elsewhere, and not exchanged between the look at it and the reading.
 */
export async function readManagedUpload(path: string, id: string): Promise<ImageAttachment | undefined> {
  const mime = IMAGE_MIME_BY_EXT[extname(path).toLowerCase()];
  if (!mime) return undefined;
  let file: FileHandle | undefined;
  try {
    const seen = await lstat(path, { bigint: true });
    if (!isOwnFile(seen) || !(await isItself(path))) return undefined;
    file = await open(path, OPEN_FLAGS);
    const opened = await file.stat({ bigint: true });
    const same = opened.dev === seen.dev && opened.ino === seen.ino && opened.size === seen.size;
    if (!same || !isOwnFile(opened) || !(await isItself(path))) return undefined;
    const bytes = Buffer.alloc(Number(opened.size));
    const { bytesRead } = await file.read(bytes, 0, bytes.length, 0);
    if (bytesRead !== bytes.length || !matchesImageFormat(bytes, mime)) return undefined;
    const dataUrl = `data:${mime};base64,${bytes.toString('base64')}`;
    return { id, kind: 'image', name: basename(path), mime, size: bytes.length, dataUrl };
  } catch {
    return undefined; // A file that can't be read shows no image; the message is shown all the same.
  } finally {
    await file?.close();
  }
}

/** Whether the file's first bytes are those of its type. */
function matchesImageFormat(bytes: Buffer, mime: string): boolean {
  const text = (from: number, to: number) => bytes.toString('latin1', from, to);
  switch (mime) {
    case 'image/png':
      return text(0, 8) === '\x89PNG\r\n\x1a\n';
    case 'image/jpeg':
      return text(0, 3) === '\xff\xd8\xff';
    case 'image/gif':
      return ['GIF87a', 'GIF89a'].includes(text(0, 6));
    case 'image/webp':
      return text(0, 4) === 'RIFF' && text(8, 12) === 'WEBP';
    default:
      return false;
  }
}

export function sameLocalPath(a: string, b: string, platform: NodeJS.Platform = process.platform): boolean {
  return platform === 'win32' ? a.replaceAll('/', '\\') === b.replaceAll('/', '\\') : a === b;
}

const isOwnFile = (file: { isFile(): boolean; nlink: bigint; size: bigint }): boolean =>
  file.isFile() && file.nlink === 1n && file.size >= 1n && file.size <= MAX_IMAGE_INPUT_BYTES;

const isItself = async (path: string): Promise<boolean> => sameLocalPath(await realpath(path), path);
