import type { HistoryItem } from '../../../shared/history/items.ts';

/** The end of a stored conversation, which may have nothing yet; undefined when it can't be read. */
export async function readStoredEnd(
  storedId: string | null,
  profile: string | undefined,
): Promise<HistoryItem[] | undefined> {
  if (storedId === null) return [];
  const { getSessionMessagesSlice, getSessionMessages } = window.ostrelAPI;
  const whole = () => getSessionMessages(storedId, profile).catch(() => undefined);
  return getSessionMessagesSlice(storedId, profile).then(({ items }) => items, whole);
}

/** The same, but nothing when it can't be read: what is shown then stands. */
export const readNewestItems = async (storedId: string | null, profile: string | undefined): Promise<HistoryItem[]> =>
  (await readStoredEnd(storedId, profile)) ?? [];
