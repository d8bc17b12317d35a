import { pause } from './pause.ts';

/** The first follow at once on what lasts a moment, such as a file that is held or a store that is being recovered. */
const PAUSES_MS = [1_000, 2_000, 5_000, 10_000, 20_000];

/** For a list that couldn't be read: `read` is called until it succeeds, and no longer than `isWanted`. */
export async function readAgain(read: () => Promise<unknown>, isWanted: () => boolean): Promise<void> {
  for (const ms of PAUSES_MS) {
    await pause(ms);
    if (!isWanted()) return;
    try {
      await read();
      return;
    } catch {
      // The next attempt follows; the first failure has been told.
    }
  }
}
