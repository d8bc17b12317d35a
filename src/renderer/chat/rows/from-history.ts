import { QUESTION_TOOL } from '../../../shared/chat/question.ts';
import { isBackgroundSessionHistoryRow } from '../../../shared/history/ids.ts';
import { parseHistoryImageReferences } from '../../../shared/history/images.ts';
import type { HistoryAssistantItem, HistoryItem, HistoryUserItem } from '../../../shared/history/items.ts';
import { heardOf, parseVoicePlayback } from '../../../shared/history/voice.ts';
import type { BubbleMessage, ChatMessage, NoticeMessage } from '../../conversation/index.ts';
import { storedQuestionRow } from './questions.ts';
import { parseStoredFiles } from './stored-files.ts';

/** What the store holds as the text of a voice reply that was cut off before it said anything. */
const INTERRUPTED_VOICE_REPLY = '（语音回复已打断）';

/**
 * The transcript of a stored conversation. `restored` marks a last question without a recorded answer,
 * for a conversation that is opened again.
 */
export function dbItemsToChatMessages(
  items: readonly HistoryItem[],
  { restored = false }: { restored?: boolean } = {},
): ChatMessage[] {
  const unanswered = restored ? unansweredQuestion(items) : undefined;
  const rows: ChatMessage[] = [];
  // A side question that was answered in the middle of a turn stands below that turn, as it did live.
  let asides: ChatMessage[] = [];
  for (const [index, item] of items.entries()) {
    const row = isQuestionItem(item)
      ? toQuestionRow(items, index)
      : toRow(item, item === unanswered || isUnansweredAside(items, index));
    if (!row) continue;
    if (isBackgroundSessionHistoryRow(item.id) && row.kind === undefined) asides.push({ ...row, aside: {} });
    else if (row.role === 'user' || row.kind === 'process_notification') {
      rows.push(...asides, row);
      asides = [];
    } else rows.push(row);
  }
  return [...rows, ...asides];
}

/** Of side questions only those are stored alone that were asked before Quorvel ended. */
function isUnansweredAside(items: readonly HistoryItem[], index: number): boolean {
  const [question, next] = items.slice(index, index + 2);
  if (question?.kind !== 'user' || !isBackgroundSessionHistoryRow(question.id)) return false;
  return next?.kind !== 'assistant' || !isBackgroundSessionHistoryRow(next.id);
}

/** Of the stored item that a message or a question's card shows: the engine's are positive, our notes negative. Else NaN. */
export const historyIdOf = ({ id }: ChatMessage): number => Number(/^db-(-?\d+)/.exec(id)?.[1]);

const isQuestionItem = (item: HistoryItem): boolean =>
  (item.kind === 'tool_call' || item.kind === 'tool_result') && item.name === QUESTION_TOOL;

/** The call becomes the question's card, with its result for an answer. */
function toQuestionRow(items: readonly HistoryItem[], index: number): ChatMessage | undefined {
  const call = items[index];
  if (call?.kind !== 'tool_call') return undefined;
  const result = items.find((it, at) => at > index && it.kind === 'tool_result' && it.callId === call.callId);
  const answer = result?.kind === 'tool_result' ? (result.content ?? '') : undefined;
  return storedQuestionRow(`db-${call.id}-${call.callId}`, call.args ?? '', answer);
}

function toRow(item: HistoryItem, noReply: boolean): ChatMessage | undefined {
  const { id } = item;
  switch (item.kind) {
    case 'user':
      return userRow(item, noReply);
    case 'assistant':
      return agentRow(item);
    case 'reasoning':
      return { id: `db-r-${id}`, role: 'agent', kind: 'reasoning', text: item.text ?? '' };
    case 'tool_call':
      return {
        id: `db-tc-${id}-${item.callId || 'x'}`,
        role: 'agent',
        kind: 'tool_call',
        callId: item.callId ?? '',
        name: item.name ?? '',
        args: item.args ?? '',
        ...(item.displayTarget && { displayTarget: item.displayTarget }),
      };
    case 'tool_result':
      return {
        id: `db-tr-${id}`,
        role: 'agent',
        kind: 'tool_result',
        callId: item.callId ?? '',
        name: item.name ?? '',
        content: item.content ?? '',
        ...(item.outcome && { outcome: item.outcome }),
        ...(item.contentRef && { contentRef: item.contentRef }),
        ...attachmentsOf(item),
      };
    case 'context_compaction':
      return { id: `db-cc-${id}`, role: 'agent', kind: 'context_compaction', content: item.content ?? '' };
    case 'process_notification':
      return processNotificationFromHistory(item);
    default:
      return undefined; // A kind that a newer engine's history may bring.
  }
}

/** The notice that a background process ended; nothing when it says nothing. */
function processNotificationFromHistory(item: { id: number; content?: string }): NoticeMessage | undefined {
  if (!item.content?.trim()) return undefined;
  return { id: `db-process-${item.id}`, role: 'agent', kind: 'process_notification', content: item.content };
}

function userRow(item: HistoryUserItem, noReply: boolean): BubbleMessage {
  const { delegationCompletion } = item;
  // The stored body of a completion is the engine's own prompt.
  const content = delegationCompletion ? '' : (item.content ?? '');
  const historyImages = parseHistoryImageReferences(content);
  const historyFiles = parseStoredFiles(historyImages?.caption ?? content);
  return {
    id: `db-${item.id}`,
    role: 'user',
    content,
    ...(item.typed !== undefined && { typed: item.typed }),
    ...(item.spoken && { spoken: true }),
    ...(noReply && { historyNoReply: true }),
    ...(item.sideTask && { sideTask: item.sideTask }),
    ...(historyImages && { historyImages }),
    ...(historyFiles && { historyFiles }),
    ...(delegationCompletion && { delegationCompletion: { ...delegationCompletion } }),
    ...timestampOf(item),
    ...attachmentsOf(item),
  };
}

function agentRow(item: HistoryAssistantItem): BubbleMessage {
  const content = item.content ?? '';
  const playback = parseVoicePlayback(item.voicePlayback, content);
  const silent = item.interrupted && !playback && content === INTERRUPTED_VOICE_REPLY;
  const heard = item.interrupted && playback ? heardOf(playback) : content;
  return {
    id: `db-${item.id}`,
    role: 'agent',
    content: silent ? '' : heard,
    ...((item.spoken || playback || item.interrupted) && { spoken: true }),
    ...(item.interrupted && { interrupted: true }),
    ...timestampOf(item),
    ...(item.error && { error: item.error, localOnly: true }),
    ...(item.stopped && { interrupted: true, ...(!content && { localOnly: true }) }),
    ...attachmentsOf(item),
  };
}

function timestampOf(item: { timestamp?: number }): { timestamp?: number } {
  return typeof item.timestamp === 'number' ? { timestamp: item.timestamp } : {};
}

function attachmentsOf({ attachments }: Pick<HistoryUserItem, 'attachments'>): Pick<HistoryUserItem, 'attachments'> {
  return attachments?.length ? { attachments } : {};
}

function unansweredQuestion(items: readonly HistoryItem[]): HistoryItem | undefined {
  const index = items.findLastIndex(
    (item) => item.kind === 'user' && !item.delegationCompletion && !isBackgroundSessionHistoryRow(item.id),
  );
  const answered = items.slice(index + 1).some(isAnswer);
  return answered ? undefined : items[index];
}

function isAnswer(item: HistoryItem): boolean {
  if (item.kind !== 'assistant' || isBackgroundSessionHistoryRow(item.id)) return false;
  return Boolean(item.content?.trim() || item.error || item.stopped || item.attachments?.length);
}
