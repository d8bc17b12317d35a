import { type ImageAttachment, MAX_ATTACHMENTS_PER_MESSAGE } from '../../shared/chat/attachment.ts';
import { parseHistoryImageEnvelope } from '../../shared/history/images.ts';
import type { HistoryItem, HistoryUserItem } from '../../shared/history/items.ts';
import {
  createImageRoom,
  extractLeadingVisionImageFallback,
  stripTrailingImagePlaceholders,
} from '../history/index.ts';

/** So many travel at once, and no more than that are read in vain when the room is full. */
const READ_TOGETHER = 6;

type ReadImage = (path: string) => Promise<string | null>;

/**
 * Keeps the pictures of the conversation that was read last: whoever follows it reads it again
 * with each new message, and they are most of it.
 */
export function createPictureKeeper() {
  let kept = { place: '', images: new Map<string, string>() };
  return (conversation: unknown[], readImage: ReadImage): ReadImage => {
    const place = JSON.stringify(conversation);
    if (kept.place !== place) kept = { place, images: new Map() };
    const { images } = kept;
    return async (path) => {
      const image = images.get(path) ?? (await readImage(path));
      if (image) images.set(path, image);
      return image;
    };
  };
}

/** A message with pictures of which the engine kept only the paths on its machine. */
interface Illustrated {
  content: string;
  paths: string[];
  /** Begins the ids of its pictures. */
  mark: string;
}

/** Puts the pictures back on the user's messages. `readImage` gives a data URL. */
export async function hydrateRemotePromptImageAttachments(
  items: readonly HistoryItem[],
  readImage: ReadImage,
  room = createImageRoom(),
): Promise<HistoryItem[]> {
  const illustrated = new Map<HistoryItem, Illustrated>();
  // The latest first: they get the room when there isn't enough for all.
  const latestFirst = items.toReversed();
  for (const item of latestFirst) {
    const found = item.kind === 'user' ? illustratedOf(item) : undefined;
    if (found) illustrated.set(item, found);
  }
  const wanted = [...illustrated].flatMap(([item, { paths }]) => (hasAttachments(item) ? [] : paths));
  const images = await readImages([...new Set(wanted)], readImage, room.left());

  function hydrate(item: HistoryItem): HistoryItem {
    const found = illustrated.get(item);
    if (!found) return item;
    const { content, paths, mark } = found;
    const bare = { ...item, content } as HistoryUserItem;
    if (hasAttachments(item)) return bare;
    const attachments = paths.flatMap(
      (path, position) => attachmentFromRemoteDataUrl(images.get(path), path, `${mark}-${position}`) ?? [],
    );
    return attachments.length > 0 ? { ...bare, attachments } : bare;
  }
  return latestFirst.map((item) => room.fit(hydrate(item))).reverse();
}

const hasAttachments = (item: HistoryItem): boolean => 'attachments' in item && Boolean(item.attachments?.length);

function illustratedOf({ id, content }: HistoryUserItem): Illustrated | undefined {
  const envelope = parseHistoryImageEnvelope(content);
  // The page itself parts the lines that name them from the user's words.
  if (envelope)
    return { content, paths: envelope.paths.slice(0, MAX_ATTACHMENTS_PER_MESSAGE), mark: `remote-upload-${id}` };
  const fallback = extractLeadingVisionImageFallback(content);
  if (!fallback.imagePath) return undefined;
  const text = stripTrailingImagePlaceholders(fallback.content);
  return { content: text, paths: [fallback.imagePath], mark: `remote-fallback-att-${id}` };
}

async function readImages(paths: string[], readImage: ReadImage, room: number): Promise<Map<string, string | null>> {
  const images = new Map<string, string | null>();
  let size = 0;
  for (let read = 0; read < paths.length && size < room; read += READ_TOGETHER) {
    const group = paths.slice(read, read + READ_TOGETHER);
    for (const [position, image] of (await Promise.all(group.map(readImage))).entries()) {
      images.set(group[position] ?? '', image);
      size += image?.length ?? 0;
    }
  }
  return images;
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
