import type { ChatAttachment, ImageAttachment } from '../../../shared/chat/attachment.ts';
import { parseHistoryImageEnvelope } from '../../../shared/history/images.ts';
import type { HistoryItem, HistoryUserItem } from '../../../shared/history/items.ts';
import { attachmentFromLocalVisionImagePath, loadManagedHistoryUploads } from './image-folder.ts';
import { createImageRoom } from './room.ts';
import { extractLeadingVisionImageFallback, stripTrailingImagePlaceholders } from './vision-fallback.ts';

const IMAGE_MARKER = /(?:^|\n)\[(?:screenshot|image)\][ \t\r\n]*$/i;

/** Puts the images back on the user's messages. They are read from files only for a conversation of this machine. */
export async function mergeStoredPromptImageAttachments(
  items: readonly HistoryItem[],
  recorded: ReadonlyMap<number, ImageAttachment[]>,
  localProfile?: string,
  room = createImageRoom(),
): Promise<HistoryItem[]> {
  const merged: HistoryItem[] = [];
  // One after the other, so that a history full of images doesn't hold all of their files open at once.
  for (const item of items.toReversed()) {
    const concerned = item.kind === 'user' && (recorded.has(item.id) || mayNameImages(item)) && !room.isFull();
    merged.push(room.fit(concerned ? await withImages(item, recorded, localProfile) : item));
  }
  return merged.reverse();
}

/** Every trace of an image stands in an "@image:" line or in brackets at the end. */
const mayNameImages = ({ content }: HistoryUserItem): boolean =>
  content.includes('@image:') || content.trimEnd().endsWith(']');

async function withImages(
  item: HistoryUserItem,
  recorded: ReadonlyMap<number, ImageAttachment[]>,
  localProfile: string | undefined,
): Promise<HistoryUserItem> {
  const verified = item.attachments ?? recorded.get(item.id) ?? [];
  const envelope = parseHistoryImageEnvelope(item.content);
  if (envelope) {
    const read = verified.length === 0 && localProfile !== undefined;
    const images = read ? await loadManagedHistoryUploads(envelope.paths, localProfile, item.id) : verified;
    return changed(item, item.content, images);
  }

  const fallback = extractLeadingVisionImageFallback(item.content);
  const id = `db-fallback-att-${item.id}-0`;
  const image =
    verified.length === 0 && localProfile !== undefined
      ? await attachmentFromLocalVisionImagePath(fallback.imagePath, id, localProfile)
      : undefined;
  const marked = IMAGE_MARKER.test(item.content) && verified.some((attachment) => attachment.kind === 'image');
  const content = fallback.imagePath || marked ? stripTrailingImagePlaceholders(fallback.content) : item.content;
  return changed(item, content, image ? [image] : verified);
}

function changed(item: HistoryUserItem, content: string, attachments: ChatAttachment[]): HistoryUserItem {
  if (content === item.content && (attachments.length === 0 || attachments === item.attachments)) return item;
  return { ...item, content, ...(attachments.length > 0 && { attachments }) };
}
