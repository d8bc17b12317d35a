import { fieldsOf, textOf } from '../record.ts';

interface Attachment {
  /** Unique per record. */
  id: string;
  name: string;
  mime: string;
  /** Bytes as they are sent; 0 for a folder. */
  size: number;
}

export interface ImageAttachment extends Attachment {
  kind: 'image';
  dataUrl: string;
  /** Size before compression, when the image was compressed. */
  originalSize?: number;
}

interface TextAttachment extends Attachment {
  kind: 'text-file';
  text: string;
}

interface PathAttachment extends Attachment {
  kind: 'path-ref' | 'folder-ref';
  /** Absolute path on this machine. */
  path: string;
}

/** What a user sends with a message, or an agent returns with an answer. */
export type ChatAttachment = ImageAttachment | TextAttachment | PathAttachment;

/** A picture of a stored message, which somebody else's backup may have brought: the window asks for any other address. */
export function isStoredPicture(value: unknown): value is ImageAttachment {
  const { kind, dataUrl } = fieldsOf(value);
  return kind === 'image' && textOf(dataUrl).startsWith('data:');
}

/** The texts name these limits, too. */
export const MAX_ATTACHMENTS_PER_MESSAGE = 10;
export const MAX_IMAGE_INPUT_BYTES = 50 * 1024 * 1024;
/** Larger images are shrunk to this: in Base64 it stays below what the strictest providers take. */
export const IMAGE_TARGET_BYTES = 3.5 * 1024 * 1024;
export const MAX_TEXT_BYTES = 256 * 1024;
/** Of a file without a path, which has to be copied through the page. */
export const MAX_STAGED_BYTES = 50 * 1024 * 1024;

export type AttachmentPathKind = 'file' | 'directory' | 'unavailable';

export function isImageMime(mime: string): boolean {
  return /^image\/(?:png|jpeg|webp|gif)$/i.test(mime);
}

/** How a prompt names a folder; nothing for a path that no quotes can hold. */
export function formatFolderReference(path: string): string | undefined {
  if (path.trim() === '' || /[\r\n]/.test(path)) return undefined;
  const quote = /[\s"'`]/.test(path) ? ['"', "'", '`'].find((it) => !path.includes(it)) : '';
  return quote === undefined ? undefined : `@folder:${quote}${path}${quote}`;
}
