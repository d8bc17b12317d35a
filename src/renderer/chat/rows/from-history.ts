import { isBackgroundSessionHistoryRow } from '../../../shared/history/ids.ts';
import { parseHistoryImageReferences } from '../../../shared/history/images.ts';
import type { HistoryAssistantItem, HistoryItem, HistoryUserItem } from '../../../shared/history/items.ts';
import { parseVoicePlayback } from '../../../shared/history/voice.ts';
import type { BubbleMessage, ChatMessage, NoticeMessage } from './message.ts';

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
  return items.flatMap((item) => toRow(item, item === unanswered) ?? []);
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
export function processNotificationFromHistory(item: { id: number; content?: string }): NoticeMessage | undefined {
  if (!item.content?.trim()) return undefined;
  return { id: `db-process-${item.id}`, role: 'agent', kind: 'process_notification', content: item.content };
}

function userRow(item: HistoryUserItem, noReply: boolean): BubbleMessage {
  const { delegationCompletion } = item;
  // The stored body of a completion is the engine's own prompt.
  const content = delegationCompletion ? '' : (item.content ?? '');
  const historyImages = parseHistoryImageReferences(content);
  return {
    id: `db-${item.id}`,
    role: 'user',
    content,
    ...(item.spoken && { spoken: true }),
    ...(noReply && { historyNoReply: true }),
    ...(historyImages && { historyImages }),
    ...(delegationCompletion && { delegationCompletion: { ...delegationCompletion } }),
    ...timestampOf(item),
    ...attachmentsOf(item),
  };
}

function agentRow(item: HistoryAssistantItem): BubbleMessage {
  const content = item.content ?? '';
  const playback = parseVoicePlayback(item.voicePlayback, content);
  const silent = item.interrupted && !playback && content === INTERRUPTED_VOICE_REPLY;
  return {
    id: `db-${item.id}`,
    role: 'agent',
    content: silent ? '' : content,
    ...((item.spoken || playback || item.interrupted) && { spoken: true }),
    ...(item.interrupted && { interrupted: true }),
    ...timestampOf(item),
    ...(item.error && { error: item.error, localOnly: true }),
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
  return Boolean(item.content?.trim() || item.error || item.attachments?.length);
}
