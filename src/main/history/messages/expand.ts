/*
 * Turns stored rows into the items that the page shows. A user row gives one item at most, an
 * assistant row its reasoning, its answer and its tool calls in that order, and a tool row one
 * result; other roles give nothing. With a session id, a tool result is cut to its first page and,
 * if more follows, carries a reference by which the rest can be fetched. Failures come from the
 * stored outcome or from the text, where that is known in full.
 */
import { extractToolOutcome, supportsToolOutcome } from '../../../shared/chat/tool-outcome.ts';
import type {
  HistoryAssistantItem,
  HistoryContentSource,
  HistoryItem,
  HistoryToolResultItem,
  HistoryUserItem,
} from '../../../shared/history/items.ts';
import { type HistoryContentPage, takeHistoryContentPage } from '../../../shared/history/pages.ts';
import { parseVoicePlayback } from '../../../shared/history/voice.ts';
import { fieldsOf, jsonOf } from '../../../shared/record.ts';
import { type DecodedContent, decodeContent, isStructuredContentMarker } from './content.ts';
import { localHistoryContentSource } from './content-source.ts';
import { delegationCompletionFromRow, legacyDelegationCompletionFromRow } from './delegation.ts';
import { pickReasoning } from './reasoning.ts';
import type { StoredMessageRow } from './row.ts';
import { parseToolCalls } from './tool-calls.ts';

/** User rows whose text the engine wrote for the model; it is never shown. */
const INTERNAL_USER_DISPLAY_KINDS = ['model_switch', 'async_delegation_complete', 'auto_continue', 'hidden'];
/**
 * Compared with the beginning of the text only, as what follows differs.
 */
const CONTEXT_COMPACTION_PREFIX = '[CONTEXT COMPACTION — REFERENCE ONLY] Earlier turns were compacted';

/** The beginning of a tool result, and its images. */
export interface ToolContentPreview extends Pick<DecodedContent, 'attachments'> {
  page: HistoryContentPage;
  /** The complete text, where it is known and may tell of a failure. */
  whole?: string;
}

/** What the page shows of stored messages, in their order. Without a session id tool results are given whole. */
export function expandRowsToHistory(
  rows: readonly StoredMessageRow[],
  sessionId: string,
  source: HistoryContentSource = localHistoryContentSource(),
  previews?: ReadonlyMap<number, ToolContentPreview>,
): HistoryItem[] {
  return rows.flatMap((row) => {
    try {
      if (row.role === 'user') return userItems(row);
      if (row.role === 'assistant') return assistantItems(row);
      return row.role === 'tool' ? [toolResult(row, sessionId, source, previews?.get(row.id))] : [];
    } catch (error) {
      // Columns of the wrong type, in a damaged store: the other messages are worth showing.
      console.error('[sessions] unreadable message:', row.id, error);
      // The row is dropped as a whole, even if its reasoning had already been read.
      return [];
    }
  });
}

function userItems(row: StoredMessageRow): HistoryItem[] {
  const { id, timestamp, display_kind: kind } = row;
  if (kind === 'process_notification') {
    // Trimmed only to find out whether there is anything to show; the item keeps its blanks.
    return row.content?.trim() ? [{ kind, id, content: row.content, timestamp }] : [];
  }
  // Has to come before the check for internal kinds, which lists this kind too and would drop the
  // item.
  if (kind === 'async_delegation_complete' || legacyDelegationCompletionFromRow(row)) {
    const delegationCompletion = delegationCompletionFromRow(row);
    // The item appears even when the counts were refused, with empty content, since the row's text
    // is meant for the model.
    return [{ kind: 'user', id, content: '', timestamp, ...(delegationCompletion && { delegationCompletion }) }];
  }
  if (kind && INTERNAL_USER_DISPLAY_KINDS.includes(kind)) return [];

  const { text, attachments } = decodeContent(row.content ?? '', id);
  if (text === '' && attachments.length === 0) return [];
  // Strictly null: with any other kind, even '', the same text stays a message of the user.
  if (kind === null && text.startsWith(CONTEXT_COMPACTION_PREFIX)) {
    return [{ kind: 'context_compaction', id, content: text, timestamp }];
  }
  const item: HistoryUserItem = { kind: 'user', id, content: text, timestamp };
  if (kind === 'realtime_voice') item.spoken = true;
  if (attachments.length > 0) item.attachments = attachments;
  return [item];
}

function assistantItems(row: StoredMessageRow): HistoryItem[] {
  const { id, timestamp, display_kind: kind } = row;
  // Returns before the reasoning is read, so that is hidden as well.
  if (kind === 'hidden') return [];
  const items: HistoryItem[] = [];
  const reasoning = pickReasoning(row);
  // All items of a row share its id. Tell them apart by `kind`, and several calls by `callId`.
  if (reasoning) items.push({ kind: 'reasoning', id, assistantId: id, text: reasoning, timestamp });

  const { text, attachments } = decodeContent(row.content ?? '', id);
  // An answer that consists of tool calls alone gets no empty assistant item.
  if (text !== '' || attachments.length > 0) {
    const item: HistoryAssistantItem = { kind: 'assistant', id, content: text, timestamp };
    if (kind === 'realtime_voice') item.spoken = true;
    if (kind === 'realtime_voice_interrupted') item.interrupted = true;
    // Takes the decoded text, not the raw column, because the pieces are held against what the
    // page shows.
    if (item.spoken || item.interrupted) item.voicePlayback = voicePlaybackFromMetadata(row.display_metadata, text);
    if (attachments.length > 0) item.attachments = attachments;
    items.push(item);
  }
  for (const call of parseToolCalls(row.tool_calls)) {
    items.push({ kind: 'tool_call', id, assistantId: id, ...call, timestamp });
  }
  return items;
}

function toolResult(
  row: StoredMessageRow,
  sessionId: string,
  source: HistoryContentSource,
  preview: ToolContentPreview | undefined,
): HistoryToolResultItem {
  const { id, timestamp } = row;
  const name = row.tool_name || 'tool';
  // A preview replaces the row's own content altogether; `row.content` isn't looked at then.
  const { page, attachments, whole } = preview ?? readToolText(row, sessionId);
  const item: HistoryToolResultItem = {
    kind: 'tool_result',
    id,
    callId: row.tool_call_id ?? '',
    name,
    content: page.text,
    timestamp,
  };
  // The stored outcome matters where the text can't be judged here: `whole` is missing for content
  // that was cut or is structured.
  const failed = row.tool_outcome === 'failed' && supportsToolOutcome(name);
  if (failed || (whole !== undefined && extractToolOutcome(name, whole))) item.outcome = 'failed';
  // An empty session id would make a reference that leads nowhere; the text is whole in that case
  // anyway, unless a preview was given.
  if (sessionId && page.hasMore) item.contentRef = { sessionId, messageId: id, source };
  if (attachments.length > 0) item.attachments = attachments;
  return item;
}

function readToolText(row: StoredMessageRow, sessionId: string): ToolContentPreview {
  const { text, attachments } = decodeContent(row.content ?? '', row.id);
  const page = sessionId ? takeHistoryContentPage(text) : { text, offset: 0, hasMore: false };
  // The beginning of a result may not be valid JSON or may lack the field that tells of a failure,
  // so it mustn't pass for the whole.
  const cut = row.tool_content_bounded && page.hasMore;
  const mayTell = !cut && !isStructuredContentMarker(row.content);
  return { page, attachments, ...(mayTell && { whole: text }) };
}

const voicePlaybackFromMetadata = (metadata: string | null, content: string) =>
  parseVoicePlayback(fieldsOf(jsonOf(metadata)).voice_playback, content);
