import type { ImageAttachment } from '../../shared/chat/attachment.ts';
import { parseHistoryImageReferences } from '../../shared/history/images.ts';
import type { HistoryItem } from '../../shared/history/items.ts';
import {
  createImageRoom,
  extractLeadingVisionImageFallback,
  stripTrailingImagePlaceholders,
} from '../history/index.ts';

/** Puts back the pictures of which the engine kept only a path on its machine. `readImage` gives a data URL. */
export async function hydrateRemotePromptImageAttachments(
  items: readonly HistoryItem[],
  readImage: (path: string) => Promise<string | null>,
  room = createImageRoom(),
): Promise<HistoryItem[]> {
  const images = new Map<string, string | null>();

  async function hydrate(item: HistoryItem): Promise<HistoryItem> {
    if (item.kind !== 'user' || parseHistoryImageReferences(item.content)) return item;
    const { content, imagePath } = extractLeadingVisionImageFallback(item.content);
    if (!imagePath) return item;
    const bare = { ...item, content: stripTrailingImagePlaceholders(content) };
    if (item.attachments?.length || room.isFull()) return bare;
    if (!images.has(imagePath)) images.set(imagePath, await readImage(imagePath));
    const image = attachmentFromRemoteDataUrl(images.get(imagePath), imagePath, `remote-fallback-att-${item.id}-0`);
    return image ? { ...bare, attachments: [image] } : bare;
  }

  const hydrated: HistoryItem[] = [];
  // The latest first: they get the room when there isn't enough for all.
  for (const item of items.toReversed()) hydrated.push(room.fit(await hydrate(item)));
  return hydrated.reverse();
}

function attachmentFromRemoteDataUrl(
  dataUrl: string | null | undefined,
  path: string,
  id: string,
): ImageAttachment | undefined {
  const [head, mime] = /^data:(image\/[\w.+-]+);base64,/i.exec(dataUrl ?? '') ?? [];
  if (!dataUrl || !head || !mime) return undefined;
  const size = Buffer.byteLength(dataUrl.slice(head.length), 'base64');
  return { id, kind: 'image', name: path.split(/[\\/]/).at(-1) || 'image', mime: mime.toLowerCase(), size, dataUrl };
}
