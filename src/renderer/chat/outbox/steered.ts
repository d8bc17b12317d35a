import type { HistoryItem } from '../../../shared/history/items.ts';
import type { ChatTurn } from '../rows/index.ts';
import { CLOCK_SLACK } from './lost-messages.ts';
import { storedMessages } from './stored.ts';

/** Most engines store at once what the user says to a running turn; others with the turn's next step. */
const FIRST_LOOK_MS = 1000;
/** After the turn's end. Where nobody heard of that end, the engine may still be at work. */
const LAST_LOOKS_MS = { heard: [0], unheard: [0, 3000, 10_000, 30_000] };
const LOOK_AGAIN_MS = 200;

interface Word {
  text: string;
  /** In seconds. */
  sentAt: number;
  turn: ChatTurn | null;
  /** The engine is on this machine. */
  isHere: boolean;
  /** The end of the conversation; nothing when it can't be read. */
  read(): Promise<readonly HistoryItem[]>;
}

const pause = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * Asks the store whether a running turn has taken a further word whose receipt was lost. "unsupported": it hasn't, and
 * the word is still to be sent.
 */
export async function learnWhetherTaken(word: Word): Promise<'redirected' | 'unsupported' | 'unknown'> {
  const { text, sentAt, turn, isHere, read } = word;
  let isReadable = false;
  async function isStored(): Promise<boolean> {
    const items = await read();
    isReadable = items.length > 0; // The turn's own question is there, at least.
    return storedMessages([{ text, sentAt }], items, isHere ? CLOCK_SLACK.here : CLOCK_SLACK.elsewhere).length > 0;
  }

  await pause(FIRST_LOOK_MS);
  if (await isStored()) return 'redirected';
  while (turn?.status === 'running') await pause(LOOK_AGAIN_MS);
  const isHeard = turn?.status !== 'failed';
  for (const ms of LAST_LOOKS_MS[isHeard ? 'heard' : 'unheard']) {
    await pause(ms);
    if (await isStored()) return 'redirected';
  }
  return isHeard && isReadable ? 'unsupported' : 'unknown';
}
