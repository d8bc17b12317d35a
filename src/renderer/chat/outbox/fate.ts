import type { ChatTurn } from '../rows/index.ts';

/** What a tab knows of a message that it keeps. */
export interface Traces {
  /** Whose end decides; none while the message waits. */
  turn?: ChatTurn;
  /** The engine has begun the turn, so that the prompt is in the conversation once it has ended. */
  begun?: boolean;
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
  /** The engine is at it. */
  | 'begun'
  /** Said into a turn that still runs. */
  | 'joined'
  /** Its turn was cut short: it was said into that, or waited in the engine's queue, which a stop empties. */
  | 'stopped'
  | 'failed';

/** What has become of a message. */
export function fateOf({ turn, begun, joined, left }: Traces): Fate {
  const hasEnded = turn !== undefined && turn.status !== 'running';
  // How a turn ended that had begun is kept with its conversation. What is said into one is taken with its receipt.
  if (hasEnded && (joined ? turn.status === 'completed' && !left : begun || turn.status === 'completed'))
    return 'stored';
  if (left) return left;
  if (!turn) return 'waiting';
  if (turn.inDoubt) return 'in-doubt';
  if (turn.status !== 'running') return joined || turn.status === 'interrupted' ? 'stopped' : 'failed';
  if (joined) return 'joined';
  if (begun) return 'begun';
  return turn.sentAt === undefined ? 'leaving' : 'sent';
}
