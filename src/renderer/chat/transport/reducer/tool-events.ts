/*
 * Normalizes the engine's tool events, whose fields go by several names, into one `ChatToolEvent`.
 * Until the completion event arrives the call is running and has neither result nor outcome.
 * Optional fields are left out when empty, so that an update doesn't overwrite what the row
 * already knows.
 */
import { fileToolTarget } from '../../../../shared/chat/file-tool-target.ts';
import type { ChatToolEvent } from '../../../../shared/chat/tool-event.ts';
import { extractToolOutcome } from '../../../../shared/chat/tool-outcome.ts';
import { fieldsOf, jsonOf } from '../../../../shared/record.ts';
import { finiteNumber, type Payload, stableStringify, textFromPayload } from '../payloads/text.ts';

export function toolEventFromEngineEvent(type: string, payload: Payload): ChatToolEvent {
  const complete = type === 'tool.complete';
  const name = textFromPayload(payload, 'name', 'tool', 'function', 'function_name') || 'tool';
  // Without an id the call id is built from the name and preview, such as `terminal:ls`, and
  // marked as not stable. The end of such a call is then matched by tool name to a row that still
  // runs.
  const stableId = textFromPayload(payload, 'tool_id', 'tool_call_id', 'callId', 'id');
  const preview = textFromPayload(payload, 'preview', 'context', 'label');
  const shown = complete ? dispatchedTasks(name, payload) || preview : preview;
  const target = fileToolTarget(name, payload.args);
  // Zero is a valid duration and is kept; a negative one is left out.
  const duration = finiteNumber(payload.duration_s);
  const result = complete ? readResult(payload.result) : '';
  const outcome = result ? extractToolOutcome(name, payload.result) : undefined;
  return {
    callId: stableId || `${name}:${preview || type}`,
    hasStableCallId: stableId !== '',
    name,
    status: statusOf(complete, payload),
    args: readArgs(payload),
    displayPreview: preview,
    ...(target && { displayTarget: target }),
    ...(duration !== undefined && duration >= 0 && { durationSeconds: duration }),
    ...(typeof payload.summary === 'string' && { resultSummary: payload.summary }),
    ...(shown && { label: shown, preview: shown }),
    ...(result && { result }),
    ...(outcome && { outcome }),
  };
}

function statusOf(complete: boolean, payload: Payload): ChatToolEvent['status'] {
  if (!complete) return 'running';
  // Any truthy `error` makes the call failed, whatever its status says.
  return payload.error || payload.status === 'failed' ? 'failed' : 'completed';
}

function readArgs(payload: Payload): string {
  // The first field that gives a non-empty text wins; plain text fields are read only after these.
  const named = ['args', 'input', 'arguments'].map((key) => stableStringify(payload[key])).find(Boolean);
  return named ?? textFromPayload(payload, 'args_text', 'command');
}

const readResult = (result: unknown): string => (typeof result === 'string' ? result : stableStringify(result));

/** A batch that goes on in the background keeps its list of tasks on its row. */
function dispatchedTasks(name: string, payload: Payload): string {
  if (name !== 'delegate_task' || typeof payload.args !== 'object') return '';
  // The result may arrive as JSON text or as an object; both are read alike.
  const { status, mode } = fieldsOf(typeof payload.result === 'string' ? jsonOf(payload.result) : payload.result);
  return status === 'dispatched' && mode === 'background' ? stableStringify(payload.args) : '';
}
