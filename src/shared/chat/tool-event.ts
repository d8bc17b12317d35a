import { ifText, textOf } from '../record.ts';
import { fileToolTarget } from './file-tool-target.ts';
import { extractToolOutcome } from './tool-outcome.ts';

/** One tool activity of a chat run. What isn't known is left out. */
export interface ChatToolEvent {
  /** The engine's call id, or one made of what is known of the call. */
  callId: string;
  /** `callId` is the engine's own. */
  hasStableCallId: boolean;
  name: string;
  status: 'running' | 'completed' | 'failed';
  phase?: 'start' | 'progress' | 'complete';
  /** The call was completed, but its result says that the work failed. */
  outcome?: 'failed';
  args?: string;
  displayPreview?: string;
  /** File name to show for a file tool. */
  displayTarget?: string;
  durationSeconds?: number;
  resultSummary?: string;
  label?: string;
  emoji?: string;
  preview?: string;
  result?: string;
  /** Of a sub-agent's work. */
  delegationId?: string;
  activity?: string;
}

type Payload = Record<string, unknown>;

export interface EngineEvent {
  type: string;
  session_id?: string;
  payload?: Payload;
}

/** A tool record of the engine's API stream. */
export function chatToolEventFromPayload(payload: Payload): ChatToolEvent {
  const tool = textOf(payload.tool);
  const label = textOf(payload.label) || tool;
  const name = tool || label || 'tool';
  const id = textOf(payload.toolCallId) || textOf(payload.tool_call_id) || textOf(payload.callId);
  const result = textOf(payload.result);
  return present({
    callId: id || `${name}:${label}`,
    hasStableCallId: id !== '',
    name,
    status: payload.status === 'completed' || payload.status === 'failed' ? payload.status : 'running',
    label: label || undefined,
    emoji: textOf(payload.emoji) || undefined,
    preview: textOf(payload.preview) || undefined,
    result: result || undefined,
    outcome: result ? extractToolOutcome(name, result) : undefined,
  });
}

/** A `tool.start` or `tool.complete` event of the engine's socket; nothing for others. */
export function engineToolEvent(event: EngineEvent): ChatToolEvent | undefined {
  if (event.type !== 'tool.start' && event.type !== 'tool.complete') return undefined;
  const payload = event.payload ?? {};
  const complete = event.type === 'tool.complete';
  const name = textOf(payload.name) || 'tool';
  const failed = complete && (Boolean(payload.error) || payload.status === 'failed');
  const duration = payload.duration_s;
  return present({
    callId: textOf(payload.tool_id) || `${event.session_id || 'gateway'}:${name}`,
    hasStableCallId: Boolean(payload.tool_id),
    name,
    status: failed ? 'failed' : complete ? 'completed' : 'running',
    phase: complete ? 'complete' : 'start',
    outcome: complete ? extractToolOutcome(name, payload.result) : undefined,
    args: asText(payload.args) || textOf(payload.args_text) || undefined,
    displayPreview: textOf(payload.context) || textOf(payload.preview) || undefined,
    displayTarget: fileToolTarget(name, payload.args),
    durationSeconds: typeof duration === 'number' && Number.isFinite(duration) && duration >= 0 ? duration : undefined,
    resultSummary: ifText(payload.summary),
    label: name,
    preview: previewText(payload) || undefined,
    result: (complete && asText(payload.result)) || undefined,
  });
}

const asText = (value: unknown): string =>
  typeof value === 'string' ? value : value === undefined || value === null ? '' : JSON.stringify(value);

const previewText = (payload: Payload): string =>
  (textOf(payload.preview) || textOf(payload.context) || textOf(payload.summary)).trim().replace(/\s+/g, ' ');

function present<T extends object>(record: { [K in keyof T]: T[K] | undefined }): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}
