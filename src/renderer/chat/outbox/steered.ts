import { pause } from '../../pause.ts';
import type { ChatTurn } from '../rows/index.ts';

/** Most engines store at once what the user says to a running turn; others with the turn's next step. */
const FIRST_LOOK_MS = 1000;
/** After the turn's end. Where nobody heard of that end, the engine may still be at work. */
const LAST_LOOKS_MS = { heard: [0], unheard: [0, 3000, 10_000, 30_000] };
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
  const isHeard = turn?.status !== 'failed';
  for (const ms of LAST_LOOKS_MS[isHeard ? 'heard' : 'unheard']) {
    await pause(ms);
    seen = await look();
    if (seen) return 'redirected';
  }
  return isHeard && seen === false ? 'unsupported' : 'unknown';
}
