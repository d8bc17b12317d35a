/*
 * Converts the engine's subagent events into the shape of a `delegate_task` tool call, so that
 * delegated work can be drawn like other calls. Event text goes through a snippet check before it
 * becomes the detail of a preview or activity. Start, thinking and tool events report a running
 * call; the completion event alone sets a final status and a result. All of them derive the same
 * call id from the task's ids, which lets later events update one row.
 */
import type { ChatToolEvent } from '../../../../shared/chat/tool-event.ts';
import { t } from '../../../i18n/index.ts';
import { finiteNumber, type Payload, trimmedText } from '../payloads/text.ts';

/**
 * Translation keys, not texts. A tool that isn't listed gets the general activity label.
 */
const TOOL_ACTIVITIES: Record<string, string> = {
  terminal: 'chat.delegation.activityTerminal',
  web_search: 'chat.delegation.activityWebSearch',
  web_fetch: 'chat.delegation.activityWebFetch',
  read_file: 'chat.delegation.activityReadFile',
};
const FAILED = ['failed', 'error', 'timeout', 'interrupted'];

/** Longest activity text that is shown. */
const SNIPPET_CHARS = 80;
/** Paths, addresses, and all that could be a credential. */
const UNSAFE = [
  /[\n\r\\=?@]|https?:\/\//i,
  /(?:^|\s)[/~.]/,
  /sk-|bearer\s|api[_-]?key|token|secret|password|cookie/i,
  /[a-z0-9_-]{32,}/i,
];

/**
 * What a delegated task does, in the form of a tool call. Nothing when there is nothing to show.
 * The separators " · " and " — " are read again where the tasks are drawn.
 */
export function subagentToolEventFromEngineEvent(type: string, payload: Payload): ChatToolEvent | undefined {
  const thought = safeActivitySnippet(firstText(payload, 'text'));
  const toolPreview = safeActivitySnippet(firstText(payload, 'tool_preview', 'text'));
  // This also decides which events count: a type without an entry gives undefined and is ignored
  // below.
  const details: Record<string, string> = {
    'subagent.start': '',
    'subagent.thinking': thought,
    'subagent.tool': [trimmedText(payload, 'tool_name'), toolPreview].filter(Boolean).join(' — '),
    'subagent.complete': safeActivitySnippet(firstText(payload, 'summary', 'text')),
  };
  const detail = details[type];
  const complete = type === 'subagent.complete';
  // Start and completion are worth showing without a detail, since they change the task's state. A
  // thought or a tool step without one would add nothing.
  if (detail === undefined || (detail === '' && (type === 'subagent.thinking' || type === 'subagent.tool'))) return;

  // Row matching compares this id as well as the call id, so a task's events must carry the same
  // one, or none, throughout.
  const delegationId = trimmedText(payload, 'delegation_id');
  const activity =
    (type === 'subagent.tool' && toolActivity(trimmedText(payload, 'tool_name'), toolPreview)) ||
    (type === 'subagent.thinking' && t('chat.delegation.activityAnalyzing', undefined, { detail: thought }));
  const preview = [subagentLabel(payload), detail].filter(Boolean).join(' · ');
  const result = complete ? completionResult(payload) : '';
  const status = complete ? completedStatus(payload) : 'running';
  return {
    callId: subagentCallId(payload),
    hasStableCallId: true,
    name: 'delegate_task',
    status,
    args: '',
    displayPreview: '',
    label: subagentLabel(payload),
    preview,
    ...(delegationId && { delegationId }),
    ...(activity && { activity }),
    ...(result && { result }),
  };
}

function subagentCallId(payload: Payload): string {
  const id = firstText(payload, 'subagent_id', 'child_session_id');
  // Without an id the position stands in, and a missing position counts as 0: an empty payload
  // gives `subagent:task-0`.
  return `subagent:${id || `task-${finiteNumber(payload.task_index) ?? 0}`}`;
}

function subagentLabel(payload: Payload): string {
  const goal = firstText(payload, 'goal', 'text') || 'Delegated task';
  const count = finiteNumber(payload.task_count) ?? 0;
  // `task_index` counts from 0 and the label from 1: index 1 of 3 reads "(2/3)". A single task
  // gets no number.
  return count > 1 ? `${goal} (${(finiteNumber(payload.task_index) ?? 0) + 1}/${count})` : goal;
}

function toolActivity(tool: string, detail: string): string {
  const label = t(TOOL_ACTIVITIES[tool] ?? 'chat.delegation.activityTool');
  return detail ? t('chat.delegation.activityWithDetail', undefined, { label, detail }) : label;
}

function completedStatus(payload: Payload): 'failed' | 'completed' {
  // A missing or unfamiliar status counts as completed; upper and lower case make no difference.
  return FAILED.includes(String(payload.status).toLowerCase()) ? 'failed' : 'completed';
}

function completionResult(payload: Payload): string {
  const duration = finiteNumber(payload.duration_seconds) ?? 0;
  const input = finiteNumber(payload.input_tokens);
  const output = finiteNumber(payload.output_tokens);
  const calls = finiteNumber(payload.api_calls) ?? 0;
  // Figures that are absent or zero drop out, but one known token count is enough to show both,
  // with 0 for the other. 12.34 seconds and 100 input tokens give "12.3s · 100→0 tok".
  const figures = [
    duration > 0 && `${duration.toFixed(1)}s`,
    (input !== undefined || output !== undefined) && `${input ?? 0}→${output ?? 0} tok`,
    calls > 0 && `${calls} calls`,
  ];
  return [trimmedText(payload, 'summary'), figures.filter(Boolean).join(' · ')].filter(Boolean).join('\n');
}

/** The text when it can't hold a path, an address or a credential; else nothing. */
export function safeActivitySnippet(text: string): string {
  // A text that is too long is dropped whole, not cut.
  return text.length <= SNIPPET_CHARS && !UNSAFE.some((pattern) => pattern.test(text)) ? text : '';
}

const firstText = (payload: Payload, ...keys: string[]): string =>
  keys.map((key) => trimmedText(payload, key)).find(Boolean) ?? '';
