import type { HistoryItem } from '../../../shared/history/items.ts';

/** The end of a stored conversation. Nothing when there is none, or it can't be read: what is shown then stands. */
export async function readNewestItems(storedId: string | null, profile: string | undefined): Promise<HistoryItem[]> {
  if (storedId === null) return [];
  const { getSessionMessagesSlice, getSessionMessages } = window.ostrelAPI;
  const whole = () => getSessionMessages(storedId, profile).catch(() => []);
  return getSessionMessagesSlice(storedId, profile).then(({ items }) => items, whole);
}
