/*
 * Serves the pages of a stored tool result that the history shows in part. The reference is
 * checked for its form, then against the present connection, and only then is anything read, from
 * the local store or through `readFar`.
 */
import type { ConnectionConfig } from '../../../shared/engine/connection.ts';
import type { HistoryContentRef } from '../../../shared/history/items.ts';
import type { HistoryContentPage } from '../../../shared/history/pages.ts';
import { getDbConnection } from '../store.ts';
import { assertHistoryContentSourceCurrent } from './content-source.ts';
import { readToolContentPage } from './tool-content.ts';

/** The page of a long tool result that begins at the code point `offset`. `readFar` is for an engine elsewhere. */
export function getSessionMessageContentPage(
  ref: HistoryContentRef | undefined,
  offset: number,
  connection: ConnectionConfig,
  readFar?: (ref: HistoryContentRef) => Promise<HistoryContentPage>,
): HistoryContentPage | Promise<HistoryContentPage> {
  if (typeof ref?.sessionId !== 'string' || !Number.isSafeInteger(ref.messageId) || !ref.source) {
    throw new Error('Invalid history content reference.');
  }
  assertHistoryContentSourceCurrent(ref.source, connection);
  if (ref.source.transport !== 'local') {
    if (!readFar) throw new Error('not-available');
    // `readFar` gets the reference alone, so its maker has to bind the offset in it.
    return readFar(ref);
  }
  const db = getDbConnection(true, ref.source.profile);
  // Without a store the answer is an empty last page. `|| 0` catches an offset of NaN, which
  // Math.max would pass on.
  if (!db) return { text: '', offset: Math.max(0, offset) || 0, hasMore: false };
  return readToolContentPage(db, ref.sessionId, ref.messageId, offset);
}
