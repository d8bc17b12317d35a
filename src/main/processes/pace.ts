import { setImmediate as letOthersRun } from 'node:timers/promises';

let last: Promise<void> = Promise.resolve();

/**
 * Before a step that holds this process for some milliseconds, as starting another one does. Ten profiles would take
 * theirs in one go; this way the window is answered between any two.
 */
export function pace(): Promise<void> {
  last = last.then(() => letOthersRun());
  return last;
}
