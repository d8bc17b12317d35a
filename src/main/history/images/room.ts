import { MAX_IMAGE_INPUT_BYTES } from '../../../shared/chat/attachment.ts';
import type { HistoryItem } from '../../../shared/history/items.ts';

/** Characters of images that one answer may hold: one of the largest size, in Base64, or dozens as they usually are. */
const MAX_IMAGE_CHARS = 1.34 * MAX_IMAGE_INPUT_BYTES;

/**
 * Counts the images of a conversation. With all of its images, a long one would be too much to be handed to the page at
 * once, and couldn't be opened. Begin with its latest message.
 */
export function createImageRoom(size = MAX_IMAGE_CHARS) {
  let left = size;

  /** True for an image that still finds a place. */
  function take(image: { dataUrl: string }): boolean {
    left -= image.dataUrl.length;
    return left >= 0;
  }

  return {
    isFull: () => left <= 0,
    left: () => left,
    take,
    /** The item without the images that are too many; a mark tells of them where there is nothing else to show. */
    fit(item: HistoryItem): HistoryItem {
      if (!('attachments' in item) || !item.attachments) return item;
      const attachments = item.attachments.filter((it) => it.kind !== 'image' || take(it));
      if (attachments.length === item.attachments.length) return item;
      const { attachments: _, ...bare } = item;
      return { ...bare, content: item.content || '[image]', ...(attachments.length > 0 && { attachments }) };
    },
  };
}
