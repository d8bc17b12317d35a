import type { HistoryItem } from '../../../shared/history/items.ts';
import { unfinishedBatches } from '../delegation/index.ts';
import { type ChatMessage, type ChatTurn, dbItemsToChatMessages, insertAt } from '../rows/index.ts';
import { readNewestItems } from './history.ts';
import type { Tab } from './tab.ts';

/**
 * What the engine answers by itself only the store holds: a notice of a background process, or the end of delegated
 * tasks. After a turn that may have had such a cause, it is looked up and goes before the answer.
 */
export async function showTurnCause(tab: Tab, turn: ChatTurn | null, engineOwn: boolean): Promise<void> {
  const { identity, options } = tab;
  const { storedId } = tab.conversation;
  if (!engineOwn && unfinishedBatches(options.transcript.rows()).length === 0) return;
  const items = await readNewestItems(storedId, options.profile);
  if (identity !== tab.identity || storedId !== tab.conversation.storedId) return;

  options.transcript.update((rows) => {
    const awaited = new Set(unfinishedBatches(rows).map(({ batchId }) => batchId));
    const isCause = (item: HistoryItem) =>
      item.kind === 'user'
        ? awaited.has(item.delegationCompletion?.delegationId ?? '')
        : engineOwn && item.kind === 'process_notification';
    const causes = dbItemsToChatMessages(items.filter(isCause)).filter(({ id }) => !rows.some((row) => row.id === id));
    if (causes.length === 0) return rows;
    const answer = rows.findIndex((row: ChatMessage) => 'turnId' in row && row.turnId === turn?.turnId);
    const beginning = Math.min(answer === -1 ? rows.length : answer, turn?.startIndex ?? rows.length);
    return insertAt(rows, engineOwn ? beginning : rows.length, causes);
  });
}
