import type { EarlierSlice, HistoryCursor } from '../../shared/history/items.ts';
import { getSessionMessagesSlice } from './messages/index.ts';
import { earlierSegments } from './sessions/lineage.ts';
import { getDbConnection } from './store.ts';

/** The session that a conversation had before this one, as `getSessionMessagesSlice` reads it; null when it had none. */
export async function getEarlierSessionSlice(
  sessionId: string,
  profile: string,
  from?: HistoryCursor,
): Promise<EarlierSlice | null> {
  const db = getDbConnection(true, profile);
  const before = db && earlierSegments(db)(sessionId)[0]?.id;
  return before ? { sessionId: before, ...(await getSessionMessagesSlice(before, profile, from)) } : null;
}
