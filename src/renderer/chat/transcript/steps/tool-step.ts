import { extractToolOutcome, supportsToolOutcome } from '../../../../shared/chat/tool-outcome.ts';
import { textOf } from '../../../../shared/record.ts';
import type { ToolCallMessage, ToolResultMessage } from '../../rows/index.ts';
import type { ToolRow } from '../list/units.ts';
import { recordOf } from './safe-text.ts';

/** A tool call and what came of it. */
export interface ToolStep {
  readonly call: ToolCallMessage;
  readonly result?: ToolResultMessage;
}

export type StepState = 'running' | 'denied' | 'failed' | 'returned' | 'unknown';

const paired = new WeakMap<readonly ToolRow[], ToolStep[]>();

/** Calls with their results, in the order in which either was first heard of. Reads a list once, whoever asks. */
export function pairToolSteps(rows: readonly ToolRow[]): readonly ToolStep[] {
  const known = paired.get(rows) ?? pair(rows);
  paired.set(rows, known);
  return known;
}

function pair(rows: readonly ToolRow[]): ToolStep[] {
  const steps = new Map<string, ToolStep>();
  for (const row of rows) {
    const key = row.callId || row.id;
    const known = steps.get(key);
    if (row.kind === 'tool_call') steps.set(key, { ...known, call: row });
    else steps.set(key, { call: known?.call ?? callOf(row), result: row });
  }
  return [...steps.values()];
}

/** Stands for the call of a result that came alone. */
function callOf({ id, callId, name }: ToolResultMessage): ToolCallMessage {
  return { id: `orphan-${id}`, kind: 'tool_call', role: 'agent', callId, name, args: '' };
}

export const isOrphan = ({ call, result }: ToolStep): boolean => call.id === `orphan-${result?.id}`;

/** The error that a result tells of in its own words; nothing when it tells of none, or isn't there as a whole. */
function reportedError({ call, result }: ToolStep): string | undefined {
  if (!result || result.contentTruncated || result.contentRef || !supportsToolOutcome(call.name)) return undefined;
  const record = recordOf(result.content);
  if (!extractToolOutcome(call.name, record)) return undefined;
  return textOf(record.error);
}

/** By the call. A result is read for it, and each new step asks for all those of its turn again. */
const states = new WeakMap<ToolCallMessage, { result: ToolResultMessage | undefined; state: StepState }>();

export function stepState(step: ToolStep): StepState {
  const { call, result } = step;
  const known = states.get(call);
  if (known && known.result === result) return known.state;
  const state = readState(step);
  states.set(call, { result, state });
  return state;
}

function readState(step: ToolStep): StepState {
  const { call, result } = step;
  if (call.denied && (result || call.status !== 'running')) return 'denied';
  const isMarked = supportsToolOutcome(call.name) && (call.outcome === 'failed' || result?.outcome === 'failed');
  if (call.status === 'failed' || isMarked || reportedError(step) !== undefined) return 'failed';
  if (result || call.status === 'completed') return 'returned';
  return call.status === 'running' && !call.observationEnded ? 'running' : 'unknown';
}

/** Why the step has no good end, as a text below `chat.execution`. */
export function stepReason(step: ToolStep): string | undefined {
  const { call, result } = step;
  if (stepState(step) !== 'failed') return call.observationEnded && !result ? 'observationEnded' : undefined;
  const error = reportedError(step);
  if (error === undefined) return 'reason.failed';
  if (/ENOENT|file not found/i.test(error)) return 'reason.missing';
  if (/timeout|timed out/i.test(error)) return 'reason.timeout';
  return call.name.startsWith('browser_') ? 'reason.browser' : 'reason.failed';
}
