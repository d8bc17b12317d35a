import { setTimeout as wait } from 'node:timers/promises';

/** A message that was let through before has reached its server by then. */
const ARRIVES_MS = 300;

export type ClosedDoor = ReturnType<typeof createClosedDoor>;

/**
 * Between a server's word that it is idle and its end, which takes Windows seconds, it would still begin an answer. So no
 * message is let through meanwhile: the next server gets it.
 */
export function createClosedDoor() {
  const steps = new Set<Promise<unknown>>();
  return {
    /** The step asks the server once more, and ends it. */
    whileClosed<T>(step: () => Promise<T>): Promise<T> {
      const done = wait(ARRIVES_MS).then(step);
      steps.add(done);
      const open = () => void steps.delete(done);
      done.then(open, open);
      return done;
    },
    async whenOpen(): Promise<void> {
      while (steps.size > 0) await Promise.allSettled(steps);
    },
  };
}
