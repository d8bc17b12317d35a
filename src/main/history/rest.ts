import { setImmediate as nextTurn } from 'node:timers/promises';

/** How long one piece of work may keep the main process from everything else. */
const SLICE_MS = 8;

/** Call it between the steps of long work: now and then it lets the others have their turn. */
export function createRest(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since <= SLICE_MS) return undefined;
    return nextTurn().then(() => {
      since = performance.now();
    });
  };
}
