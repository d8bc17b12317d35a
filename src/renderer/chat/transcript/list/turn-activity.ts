import { useEffect, useState } from 'react';
import { isBubbleMessage } from '../../rows/index.ts';
import { pairToolSteps, stepState } from '../steps/tool-step.ts';
import type { TimelineUnit } from './units.ts';

const SILENCE_MS = 2000;

/** What the rows of a running turn show of its work. */
export function turnActivity(turn: readonly TimelineUnit[]) {
  const messages = turn.flatMap((unit) => (unit.kind === 'message' ? unit.msg : []));
  const steps = turn.flatMap((unit) => (unit.kind === 'tool_group' ? pairToolSteps(unit.items) : []));
  const running = steps.filter((step) => stepState(step) === 'running').length;
  const bubble = messages.findLast(isBubbleMessage);
  const last = turn.at(-1);
  const asks = messages.some((row) => row.kind === 'clarify' && !row.resolved);
  const delegates =
    last?.kind === 'delegation' && last.items.some((row) => row.kind === 'tool_call' && row.status === 'running');
  return {
    asks,
    /** A tool runs, a question waits or thoughts come in: the rows themselves say that it goes on. */
    showsWork: asks || delegates || running > 0 || (last?.kind === 'message' && last.msg.kind === 'reasoning'),
    terminal: Boolean(bubble?.error || bubble?.interrupted),
    agentSpoke: bubble?.role === 'agent',
    /** Another one with every sign of life. */
    revision: `${last?.id} ${turn.length} ${bubble?.content.length} ${steps.length} ${running}`,
  };
}

/** True once `revision` has stood still for two seconds, unless `blocked`. */
export function useSilence(revision: string, blocked: boolean): boolean {
  const [silentAt, setSilentAt] = useState<string>();
  useEffect(() => {
    if (blocked) return;
    const timer = setTimeout(() => setSilentAt(revision), SILENCE_MS);
    return () => {
      clearTimeout(timer);
      setSilentAt(undefined);
    };
  }, [revision, blocked]);
  return !blocked && silentAt === revision;
}
