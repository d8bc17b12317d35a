import { type AgentStatus, agentStatusProgressText, isCompactionStatus } from '../transport/index.ts';

/** One line on what the engine is doing. Its owner decides what may clear it. */
export interface ProgressLine {
  readonly owner: 'tool' | 'status' | 'compaction';
  readonly text: string;
}

export function toolProgress(text: string | null): ProgressLine | null {
  return text ? { owner: 'tool', text } : null;
}

/** The line after a word of the agent's. "Ready" ends only what it was preparing for. */
export function progressAfterStatus(
  line: ProgressLine | null,
  status: AgentStatus,
  t: Parameters<typeof agentStatusProgressText>[1],
): ProgressLine | null {
  const { kind, text } = status;
  const isReady = kind === 'ready' || kind === 'compacted' || (kind === 'status' && text.trim() === 'ready');
  if (isReady) return line?.owner === 'compaction' ? null : line;
  return { owner: isCompactionStatus(status) ? 'compaction' : 'status', text: agentStatusProgressText(status, t) };
}
