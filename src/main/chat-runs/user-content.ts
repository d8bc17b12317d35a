/*
 * Turns a message and its attachments into what is sent to the engine. Text files and paths are
 * written into the text by `composeText`, pictures travel beside it as the data URLs that
 * `imagesOf` finds, and `buildUserContent` joins the two.
 */
import type { ChatAttachment } from '../../shared/chat/attachment.ts';
import { escapeXml } from '../../shared/escape-xml.ts';

type ContentPart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } };

/** The message with its files in it, as the engine's API takes it: a text, or with pictures a list of parts. */
export function buildUserContent(message: string, attachments: readonly ChatAttachment[]): string | ContentPart[] {
  const text = composeText(message, attachments);
  const images = imagesOf(attachments).map(
    ({ dataUrl: url }): ContentPart => ({ type: 'image_url', image_url: { url } }),
  );
  if (images.length === 0) return text;
  // A blank message with a picture and no files gives an empty text, so the list then holds the
  // picture alone.
  return text ? [{ type: 'text', text }, ...images] : images;
}

export const imagesOf = (attachments: readonly ChatAttachment[]) =>
  attachments.filter((attachment) => attachment.kind === 'image').filter(({ dataUrl }) => dataUrl);

/** All but the pictures. */
export function composeText(message: string, attachments: readonly ChatAttachment[]): string {
  if (attachments.length === 0) return message;
  const files = attachments.flatMap((file) =>
    file.kind === 'text-file' && typeof file.text === 'string'
      ? `<file name="${escapeXml(file.name)}" mime="${escapeXml(file.mime || 'text/plain')}">\n${file.text}\n</file>`
      : [],
  );
  const references = attachments.flatMap((reference) =>
    (reference.kind === 'path-ref' || reference.kind === 'folder-ref') && reference.path
      ? `[Attached ${reference.kind === 'folder-ref' ? 'folder' : 'file'}: ${reference.path}]`
      : [],
  );
  // A blank message drops out, a written one keeps its outer spaces. "Hi" with folder /a and file
  // /b gives "Hi", an empty line, then the two references on neighbouring lines.
  return [message.trim() && message, ...files, references.join('\n')].filter(Boolean).join('\n\n');
}
