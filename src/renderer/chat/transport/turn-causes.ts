import type { HistoryItem } from '../../../shared/history/items.ts';
import { unfinishedBatches } from '../delegation/index.ts';
import {
  type BubbleMessage,
  type ChatMessage,
  type ChatTurn,
  dbItemsToChatMessages,
  insertAt,
  isBubbleMessage,
} from '../rows/index.ts';
import { readNewestItems } from './history.ts';
import type { Tab } from './tab.ts';
import type { Rows } from './transcript.ts';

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
    const isNew = (item: HistoryItem) => !rows.some((row) => row.id === dbItemsToChatMessages([item])[0]?.id);
    const answer = rows.findIndex((row: ChatMessage) => 'turnId' in row && row.turnId === turn?.turnId);
    const beginning = Math.min(answer === -1 ? rows.length : answer, turn?.startIndex ?? rows.length);
    const ended = items.filter((it) => it.kind === 'user' && awaited.has(it.delegationCompletion?.delegationId ?? ''));
    const noticed = engineOwn ? firstNotices(items, isNew, questionAbove(rows, beginning)) : [];
    const causes = dbItemsToChatMessages([...ended, ...noticed].filter(isNew));
    if (causes.length === 0) return rows;
    return insertAt(rows, engineOwn ? beginning : rows.length, causes);
  });
}

const questionAbove = (rows: Rows, end: number): string | undefined =>
  rows.slice(0, end).findLast((row): row is BubbleMessage => isBubbleMessage(row) && row.role === 'user')?.content;

/**
 * The first that aren't shown yet: later ones have an answer of their own. None if the question above this answer was
 * asked after them: then it answers that, and its line was lost.
 */
function firstNotices(items: readonly HistoryItem[], isNew: (item: HistoryItem) => boolean, above?: string) {
  const isNotice = (item: HistoryItem) => item.kind === 'process_notification';
  const first = items.findIndex((item) => isNotice(item) && isNew(item));
  const later = first === -1 ? [] : items.slice(first);
  const end = later.findIndex((item) => !isNotice(item));
  const next = later.find((item) => item.kind === 'user');
  return next && next.content === above ? [] : later.slice(0, end === -1 ? undefined : end);
}
