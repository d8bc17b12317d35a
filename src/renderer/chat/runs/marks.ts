import type { ChatRun } from './run.ts';

/** What a conversation's place in a list tells at a glance. */
export type Mark =
  /** Its agent waits for the user. */
  | 'asking'
  | 'running'
  /** Something has come that the user hasn't looked at. */
  | 'unseen';

/** The one that matters most to the user. */
export function markOf({ asks, loading, unseen }: ChatRun): Mark | undefined {
  if (asks !== undefined) return 'asking';
  if (loading) return 'running';
  return unseen ? 'unseen' : undefined;
}

const URGENCY: readonly (Mark | undefined)[] = ['asking', 'unseen', 'running'];

/** The mark that stands for many. */
export const mostUrgent = (marks: readonly (Mark | undefined)[]): Mark | undefined =>
  URGENCY.find((mark) => marks.includes(mark));

/** By stored session: the marks of the tabs, and of conversations whose tab is gone. */
export function sessionMarks(runs: readonly ChatRun[], unseen: ReadonlySet<string>): ReadonlyMap<string, Mark> {
  const marks = new Map<string, Mark>([...unseen].map((id) => [id, 'unseen']));
  for (const run of runs) {
    const mark = markOf(run);
    if (run.sessionId && mark) marks.set(run.sessionId, mark);
  }
  return marks;
}
