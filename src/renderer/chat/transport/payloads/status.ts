/*
 * Reads what the agent reports beside its answer: a status for the progress line, and the state of
 * a goal. A status is parsed first and then worded, with translations for the recognised cases and
 * the engine's own text for the rest. The goal is mapped separately from its status and verdict.
 */
import { parseContextFileTruncation } from '../../../../shared/chat/context-file-warning.ts';
import { fieldsOf } from '../../../../shared/record.ts';
import { type Payload, trimmedText } from './text.ts';

/** What the agent says it is busy with, besides answering. */
export interface AgentStatus {
  kind: string;
  text: string;
}

type GoalStatus = 'paused' | 'done' | 'waiting' | 'continuing';

export function parseAgentStatus(status: Payload): AgentStatus | undefined {
  const kind = trimmedText(status, 'kind') || 'status';
  const text = trimmedText(status, 'text');
  // Blank text drops the status, except for these two kinds, which carry meaning without it. Their
  // progress line is then empty.
  return text !== '' || kind === 'ready' || kind === 'compacted' ? { kind, text } : undefined;
}

export function isCompactionStatus({ kind }: AgentStatus): boolean {
  return kind === 'compacting' || kind === 'compressing';
}

/** The status as the chat's progress line says it. */
export function agentStatusProgressText(
  status: AgentStatus,
  t: (key: string, values?: Record<string, string>) => string,
): string {
  // Tested first and whatever the kind, so a truncation text wins even over a compaction status.
  const truncation = parseContextFileTruncation(status.text);
  if (truncation) {
    // Numbers are grouped in a fixed locale before translation: 12345 becomes "12,345".
    const { filename, actualChars, limitChars } = truncation;
    return t('chat.statusContextFileTruncated', {
      filename,
      actualChars: actualChars.toLocaleString('en-US'),
      limitChars: limitChars.toLocaleString('en-US'),
    });
  }
  if (isResumingInterruptedTurn(status)) return t('chat.statusResumingInterrupted');
  return isCompactionStatus(status) ? t('chat.statusCompacting') : status.text;
}

/**
 * Case and ellipses are dropped before the comparison, but the rest must match entirely. "Resuming
 * interrupted turn…" fits; a longer sentence doesn't.
 */
function isResumingInterruptedTurn({ kind, text }: AgentStatus): boolean {
  return (
    kind === 'process' &&
    text
      .toLowerCase()
      .replace(/\.\.\.|…/g, '')
      .trim() === 'resuming interrupted turn'
  );
}

/** What the state of an agent's goal after a turn means for the user; nothing for a state in between. */
export function goalDisplayStatus(goal: unknown): GoalStatus | undefined {
  const { status, verdict } = fieldsOf(goal);
  if (status === 'paused') return 'paused';
  // `done` needs the verdict to agree: with `continue` it gives nothing, while `paused` above
  // holds under any verdict.
  if (status === 'done') return verdict === 'done' ? 'done' : undefined;
  if (status !== 'active') return undefined;
  if (verdict === 'wait' || verdict === 'waiting') return 'waiting';
  return verdict === 'continue' ? 'continuing' : undefined;
}
