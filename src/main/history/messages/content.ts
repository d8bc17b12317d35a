import type { ImageAttachment } from '../../../shared/chat/attachment.ts';
import { fieldsOf, jsonOf, textOf } from '../../../shared/record.ts';
import { IMAGE_TYPES, TEXT_TYPES } from '../sql/index.ts';

/** Begins content that is a JSON list of parts in place of plain text. */
export const CONTENT_JSON_PREFIX = '\0json:';
const EXTENSIONS: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
};

export interface DecodedContent {
  text: string;
  attachments: ImageAttachment[];
}

export const isStructuredContentMarker = (content: string | null): boolean =>
  content?.startsWith(CONTENT_JSON_PREFIX) ?? false;

/** The text and the images of a stored message. Content that can't be read as parts is its own text. */
export function decodeContent(content: string, messageId: number): DecodedContent {
  const plain = { text: content, attachments: [] };
  if (!isStructuredContentMarker(content)) return plain;
  const value = jsonOf(content.slice(CONTENT_JSON_PREFIX.length));
  if (typeof value === 'string') return { text: value, attachments: [] };
  if (!Array.isArray(value)) return plain;
  const texts = value.map(partText).filter((text) => text !== '');
  return { text: texts.join('\n\n'), attachments: imageAttachments(value, messageId) };
}

/** The images among a message's parts. A part's number counts all image parts, also those left out. */
export function imageAttachments(parts: unknown[], messageId: number): ImageAttachment[] {
  return parts
    .map(imageUrl)
    .filter((url) => url !== undefined)
    .flatMap((dataUrl, position) => {
      if (!dataUrl.startsWith('data:image/')) return [];
      const end = dataUrl.indexOf(';');
      const mime = end === -1 ? 'image/png' : dataUrl.slice('data:'.length, end).toLowerCase();
      const name = `image.${EXTENSIONS[mime] ?? 'bin'}`;
      return [{ id: `db-${messageId}-${position}`, kind: 'image' as const, name, mime, size: 0, dataUrl }];
    });
}

function partText(part: unknown): string {
  if (typeof part === 'string') return part;
  const { type, text: said } = fieldsOf(part);
  return TEXT_TYPES.includes(lower(type)) ? textOf(said) : '';
}

/** The address of an image part, "" when it has none; nothing for other parts. */
function imageUrl(part: unknown): string | undefined {
  const { type, image_url } = fieldsOf(part);
  if (!IMAGE_TYPES.includes(lower(type))) return undefined;
  return textOf(image_url) || textOf(fieldsOf(image_url).url);
}

const lower = (value: unknown): string => textOf(value).toLowerCase();
