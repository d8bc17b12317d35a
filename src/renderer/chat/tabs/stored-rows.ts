import { type ChatMessage, dbItemsToChatMessages } from '../rows/index.ts';
import { isSameEngine, type StoredRows } from '../runs/index.ts';
import type { ChatTabsDeps } from './types.ts';

/**
 * The newest rows of a stored conversation, at least `wanted` of them if it has so many, and the way to those before.
 * Nothing comes from another engine than the one that it began with.
 */
export function readStoredRows(
  deps: Pick<ChatTabsDeps, 'readHistory' | 'historyConnection'>,
  sessionId: string,
  profile: string,
  wanted: number,
): Promise<StoredRows> {
  const connection = deps.historyConnection();

  async function read(from: Parameters<ChatTabsDeps['readHistory']>[2], atLeast: number): Promise<StoredRows> {
    let rows: ChatMessage[] = [];
    let cursor = from;
    do {
      if (!isSameEngine(connection, deps.historyConnection())) throw new Error('engine-changed');
      const { items, earlier, isLost } = await deps.readHistory(sessionId, profile, cursor);
      rows = [...dbItemsToChatMessages(items, { restored: cursor === undefined }), ...rows];
      if (isLost) return { rows, isLost };
      cursor = earlier;
    } while (cursor && rows.length < atLeast);
    return { rows, earlier: cursor && (() => read(cursor, 1)) };
  }

  return read(undefined, wanted);
}
