import type { HistoryItem } from '../../../shared/history/items.ts';
import { fieldsOf, jsonOf } from '../../../shared/record.ts';
import type { ToolCallMessage } from '../rows/index.ts';
import type { Rows } from './transcript.ts';
import type { ApprovalRequest, AskedStep } from './types.ts';

const isRunning = (row: Rows[number]): row is ToolCallMessage =>
  row.kind === 'tool_call' && row.status === 'running' && !row.observationEnded;

export const hasRunningStep = (rows: Rows): boolean => rows.some(isRunning);

/** One more step that waits for leave: the user is asked anew, for all of them. */
export function withSteps(asked: ApprovalRequest | null, ...steps: readonly AskedStep[]): ApprovalRequest {
  return { ...asked, id: crypto.randomUUID(), steps: [...(asked?.steps ?? []), ...steps] };
}

/** The user is asked anew, since it may be one of these that takes the answer. */
export function withOthers(asked: ApprovalRequest, others: readonly AskedStep[]): ApprovalRequest {
  return { ...asked, id: crypto.randomUUID(), others: [...(asked.others ?? []), ...others] };
}

/** What is left to ask when these steps wait no longer. */
export function withoutSteps(asked: ApprovalRequest | null, isOver: (step: AskedStep) => boolean) {
  const steps = asked?.steps.filter((step) => !isOver(step)) ?? [];
  if (steps.length === asked?.steps.length) return asked;
  return asked && steps.length > 0 ? { ...asked, steps } : null;
}

/** What the user is asked to allow, in the engine's own words. Of two texts that say the same one is enough. */
export function askedStep(rows: Rows, asked: ApprovalRequest | null, reason: string, command: string): AskedStep {
  const isTold = command !== '' && reason.includes(command);
  const known = asked?.steps.map((step) => step.callId);
  const callId = stepOf(
    rows.filter(isRunning).filter((row) => !known?.includes(row.callId)),
    command,
  )?.callId;
  return {
    text: isTold ? reason : command,
    ...(reason && !isTold && { reason }),
    ...(callId && { callId }),
  };
}

/** All of a step in one text. */
export const wordsOfStep = ({ reason, text }: AskedStep): string => [reason, text].filter(Boolean).join('\n');

/** A step as the store tells it. */
export function storedStep({ callId, name, args = '' }: Extract<HistoryItem, { kind: 'tool_call' }>): AskedStep {
  const { command } = fieldsOf(jsonOf(args));
  return { text: typeof command === 'string' ? command : `${name} ${args}`, callId };
}

/** The step that waits for the answer. */
function stepOf(running: readonly ToolCallMessage[], command: string): ToolCallMessage | undefined {
  const quoted = JSON.stringify(command);
  const has = (words: string) => running.findLast(({ args }) => command !== '' && args.includes(words));
  // The whole argument first: one command may be the beginning of another.
  const own = has(quoted) ?? has(command) ?? has(quoted.slice(1, -1));
  return own ?? (running.length === 1 ? running[0] : undefined);
}

/** The steps failed because the user refused them, which is no failure to them. */
export function markDenied(rows: Rows, steps: readonly AskedStep[]): Rows {
  const denied = steps.map(({ callId }) =>
    rows.findLastIndex((row) => row.kind === 'tool_call' && callId !== undefined && row.callId === callId),
  );
  return denied.reduce((changed, index) => {
    const row = changed[index];
    return row?.kind === 'tool_call' ? changed.with(index, { ...row, denied: true as const }) : changed;
  }, rows);
}
