/** A remote engine's records, turned into those that the local store gives. */
import {
  type CachedSession,
  hasUnrecognizedSessionInitiator,
  normalizeSessionInitiatorKind,
  type SessionSearchResult,
  type SessionSummary,
} from '../../../../shared/history/sessions.ts';
import { fieldsOf } from '../../../../shared/record.ts';
import { generateTitle, type StoredMessageRow } from '../../../history/index.ts';
import { parseJson } from '../../../shared-files/index.ts';
import { type Fields, firstNumber, firstText } from '../values.ts';

/**
 * A record with neither field gives '', which the readers of whole lists take for "no id" and
 * skip.
 */
export const sessionIdOf = (row: Fields): string => firstText(row.id, row.session_id) ?? '';

/** Never a sub-agent's session, and a child only as a branch, as far as the record tells. */
export function isListableSessionRecord(row: Fields): boolean {
  const { model_config: config } = row;
  // The settings come as JSON text or already parsed: '{"_delegate_from":"x"}' is read into an
  // object first, and its marker then refuses the row.
  const markers = fieldsOf(typeof config === 'string' ? parseJson(config) : config);
  if (markers._delegate_from != null) return false;
  // The test is for the key, not its value: a child whose record has no `model_config` at all
  // can't be judged and stays, while one with `model_config: '{}'` shows that it is no branch and
  // goes.
  return !row.parent_session_id || !('model_config' in row) || markers._branched_from != null;
}

/**
 * Spreading `false` adds nothing, so `unrecognizedInitiator` is either `true` or absent.
 */
const commonFields = (row: Fields) => ({
  id: sessionIdOf(row),
  source: firstText(row.source) ?? 'chat',
  initiatorKind: normalizeSessionInitiatorKind(row.initiator_kind),
  ...(hasUnrecognizedSessionInitiator(row.initiator_kind) && { unrecognizedInitiator: true as const }),
  messageCount: firstNumber(row.message_count) ?? 0,
  model: firstText(row.model) ?? '',
});

/**
 * `endedAt` stays null for a session without an end; the search follows a session to its successor
 * only when this is set.
 */
export const normalizeSessionSummary = (row: Fields): SessionSummary => ({
  ...commonFields(row),
  startedAt: firstNumber(row.started_at, row.session_started, row.last_active) ?? 0,
  endedAt: firstNumber(row.ended_at) ?? null,
  title: firstText(row.title) ?? null,
  preview: firstText(row.preview) ?? '',
});

/**
 * `||` lets an empty title, like a missing one, give way to a title made from the preview.
 */
export const normalizeCachedSession = (row: Fields): CachedSession => ({
  ...commonFields(row),
  title: firstText(row.title) || generateTitle(firstText(row.preview) ?? '', sessionIdOf(row)),
  // Not `last_active`, which an engine also moves while nothing is said.
  startedAt: firstNumber(row.started_at, row.session_started) ?? 0,
  activityOrder: 'created',
  contextFolder: null,
});

/**
 * Here `session_id` goes before `id`, the reverse of `sessionIdOf`. A missing title stays null and
 * a missing start 0, so that the search can fill both from the session's summary.
 */
export function normalizeSearchHit(row: Fields): SessionSearchResult {
  const { source, initiatorKind, messageCount, model } = commonFields(row);
  return {
    sessionId: firstText(row.session_id, row.id) ?? '',
    title: firstText(row.title) ?? null,
    startedAt: firstNumber(row.session_started, row.started_at, row.timestamp) ?? 0,
    source,
    ...(initiatorKind && { initiatorKind }),
    messageCount,
    model,
    // The engine cuts it anywhere, also within the path of a picture.
    snippet: (firstText(row.snippet) ?? '').replace(/@image:(?:"[^"]*"?|\S+)/g, ''),
  };
}

/**
 * `index` is the row's place in the list and stands in for what is missing: the first row without
 * id and timestamp gets id 1 and timestamp 0, so the order is kept.
 */
export function normalizeMessageRow(value: unknown, index: number): StoredMessageRow {
  const row = fieldsOf(value);
  const text = (name: string) => firstText(row[name]) ?? null;
  /** What the store keeps as JSON may come parsed. */
  const stored = (name: string, isParsed: boolean) => text(name) ?? (isParsed ? JSON.stringify(row[name]) : null);
  // A text id such as '12' becomes 12. A blank one is held back before the conversion, since
  // `Number(' ')` is 0 and would pass for a real id.
  return {
    id: firstNumber(row.id, text('id')?.trim() ? Number(row.id) : undefined) ?? index + 1,
    role: text('role') ?? '',
    content: text('content'),
    display_kind: text('display_kind'),
    display_metadata: stored('display_metadata', row.display_metadata instanceof Object),
    timestamp: firstNumber(row.timestamp) ?? index,
    tool_call_id: text('tool_call_id'),
    tool_calls: stored('tool_calls', Array.isArray(row.tool_calls)),
    tool_name: text('tool_name'),
    reasoning: text('reasoning'),
    reasoning_content: text('reasoning_content'),
    reasoning_details: stored('reasoning_details', row.reasoning_details != null),
  };
}
