import type { HistoryItem } from '../../../shared/history.ts';

/** Characters of images that one answer may hold. With some times as many it couldn't even be sent. */
const MAX_IMAGE_CHARS = 128_000_000;

/** Counts the images of a conversation, so that one with very many can be opened. Begin with its latest message. */
export function createImageRoom() {
  let left = MAX_IMAGE_CHARS;

  /** True for an image that still found a place. */
  function take(image: { dataUrl: string }): boolean {
    const fits = left > 0;
    left -= image.dataUrl.length;
    return fits;
  }

  return {
    isFull: () => left <= 0,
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
