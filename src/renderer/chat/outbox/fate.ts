import type { ChatTurn } from '../rows/index.ts';

/** What a tab knows of a message that it keeps. */
export interface Traces {
  /** Whose end decides; none while the message waits. */
  turn?: ChatTurn;
  /** The turn ran already when it took the message. */
  joined?: boolean;
  /** Stands in the field again, or comes from a page that never learnt whether the engine has it. */
  left?: 'returned' | 'in-doubt';
}

export type Fate =
  | 'stored'
  /** It stands in the field again. */
  | 'returned'
  /** The line was lost under it, or its page died. */
  | 'in-doubt'
  | 'waiting'
  /** Its turn has begun for the user, but hasn't left for the engine. */
  | 'leaving'
  | 'sent'
  /** Said into a turn that still runs. */
  | 'joined'
  /** Its turn ended without a word of it: it was said into that, or waited in the engine's queue, which a stop empties. */
  | 'stopped'
  | 'failed';

/** What has become of a message. */
export function fateOf({ turn, joined, left }: Traces): Fate {
  if (turn?.status === 'completed' && !joined) return 'stored';
  if (left) return left;
  if (!turn) return 'waiting';
  if (turn.inDoubt) return 'in-doubt';
  if (turn.status !== 'running') return joined || turn.status === 'interrupted' ? 'stopped' : 'failed';
  if (joined) return 'joined';
  return turn.sentAt === undefined ? 'leaving' : 'sent';
}
