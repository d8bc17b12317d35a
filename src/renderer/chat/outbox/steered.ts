import { pause } from '../../pause.ts';
import type { ChatTurn } from '../rows/index.ts';

/** Most engines store at once what the user says to a running turn; others with the turn's next step. */
const FIRST_LOOK_MS = 1000;
const LOOK_AGAIN_MS = 200;

/**
 * Finds out whether a running turn has taken a further word whose receipt was lost. `isStored` asks the store, and
 * fails when that can't be read. "unsupported": it hasn't, and the word is still to be sent.
 */
export async function learnWhetherTaken(
  turn: ChatTurn | null,
  isStored: () => Promise<boolean>,
): Promise<'redirected' | 'unsupported' | 'unknown'> {
  const look = () => isStored().catch(() => undefined); // Then the next look decides.
  await pause(FIRST_LOOK_MS);
  let seen = await look();
  if (seen) return 'redirected';
  while (turn?.status === 'running') await pause(LOOK_AGAIN_MS);
  seen = await look();
  if (seen) return 'redirected';
  // Where nobody heard of the turn's end, the engine may still be at work.
  return turn?.status !== 'failed' && seen === false ? 'unsupported' : 'unknown';
}
