/*
 * Walks the chat from its newest row backwards and gathers user and assistant lines until one no
 * longer fits the character budget or the row limit is reached, then answers them oldest first.
 */
import { heardOf } from '../../../shared/history/voice.ts';
import { HISTORY_CHARACTERS, HISTORY_ROWS, type HistoryLine } from '../../../shared/voice/live.ts';
import type { BubbleMessage, ChatMessage } from '../../conversation/index.ts';

/** The chat's newest rows, for a call to begin with: those that were spoken, and written ones only when asked for. */
export function realtimeContext(rows: readonly ChatMessage[], includeChatText: boolean): HistoryLine[] {
  const lines: HistoryLine[] = [];
  let room = HISTORY_CHARACTERS;
  for (const row of rows.toReversed()) {
    if (row.kind || !isPlain(row) || !(row.spoken || includeChatText)) continue;
    const text = row.interrupted && row.voicePlayback ? heardOf(row.voicePlayback) : row.content;
    if (!text.trim()) continue;
    // Stops instead of skipping: with 100 characters of room left, a row of 120 ends the walk even
    // if an older one of 20 would still fit.
    if (text.length > room || lines.length === HISTORY_ROWS) break;
    room -= text.length;
    lines.unshift({ role: row.role === 'user' ? 'user' : 'assistant', text });
  }
  return lines;
}

function isPlain(row: BubbleMessage): boolean {
  const unsettled = row.pending || row.error || row.localOnly || (row.interrupted && !row.spoken);
  return !(unsettled || row.isSlashLoader || row.delegationCompletion || row.attachments || row.historyImages);
}
