import type { HistoryItem } from '../../../shared/history/items.ts';
import type { BackgroundExchangeOverlay } from './exchanges.ts';

/** One list of both places where exchanges are stored; of a task that is in both, the sidecar's version counts. */
export function mergeStoredSessionBackgroundExchanges(
  legacy: readonly BackgroundExchangeOverlay[],
  sidecar: readonly BackgroundExchangeOverlay[],
): BackgroundExchangeOverlay[] {
  return [...new Map([...legacy, ...sidecar].map((overlay) => [overlay.taskId, overlay])).values()];
}

/** The history with each exchange after the message it belongs to. */
export function mergeSessionBackgroundExchanges(
  items: readonly HistoryItem[],
  overlays: readonly BackgroundExchangeOverlay[],
): HistoryItem[] {
  if (overlays.length === 0) return [...items];
  // Several items share a message's id; an exchange comes after the last of them.
  const lastPosition = new Map(items.map((item, position) => [item.id, position]));
  const front: HistoryItem[] = [];
  const end: HistoryItem[] = [];
  const after = new Map<number, HistoryItem[]>();
  for (const { afterMessageId: anchor, askedAt, items: exchange } of overlays) {
    const position = askedAt ? lastBefore(items, askedAt) : lastPosition.get(anchor);
    if (anchor === 0 || position === -1) front.push(...exchange);
    else if (position === undefined) end.push(...exchange);
    else after.set(position, [...(after.get(position) ?? []), ...exchange]);
  }
  return [...front, ...items.flatMap((item, position) => [item, ...(after.get(position) ?? [])]), ...end];
}

const lastBefore = (items: readonly HistoryItem[], time: number): number =>
  items.findLastIndex((item) => 'timestamp' in item && item.timestamp && item.timestamp < time);
