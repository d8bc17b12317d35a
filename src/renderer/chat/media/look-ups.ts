/** All file work of the main process shares four threads, and a dead network drive holds one for each question. */
const LANES = 2;

const waiting = new Set<() => Promise<void>>();
let running = 0;

/**
 * Runs `look` when one of a few lanes is free, and gives the way to call it off. An answer may name thousands of files:
 * asked about all at once, the main process would have no time for anything that the user does.
 */
export function lookInTurn(look: () => Promise<void>): () => void {
  waiting.add(look);
  if (running < LANES) void runLane();
  return () => waiting.delete(look);
}

async function runLane(): Promise<void> {
  running += 1;
  for (const look of waiting) {
    waiting.delete(look);
    await look().catch(() => {}); // A file that can't be asked about stays the text that it was.
  }
  running -= 1;
}
