import { setTimeout as wait } from 'node:timers/promises';

/** How long a process may keep silent about its work before it counts as hung. */
const HUNG_AFTER_MS = 60_000;
/** Silence that nobody has heard for so long begins anew. */
const FORGOTTEN_AFTER_MS = 15_000;
const ASKED_AGAIN_AFTER_MS = 2000;

/** A process that has heard the question and won't answer it, as to a key that it wasn't started with. */
export class AnswerRefusedError extends Error {}

const isRefusal = (error: unknown): boolean =>
  error instanceof AnswerRefusedError || (error instanceof Error && isRefusal(error.cause));

/**
 * Whether a profile's process is at work, for whoever would end it. `ask` rejects where it doesn't say: silence counts as
 * work for a minute, then as a hung process, and a refusal always counts as work. Who asks only once wants to be
 * `sure`, and waits that long. Never rejects.
 */
export function createWorkQuestion(
  ask: (profile: string) => Promise<boolean>,
  { now = () => performance.now(), pause = () => wait(ASKED_AGAIN_AFTER_MS) } = {},
) {
  const silent = new Map<string, { since: number; last: number }>();

  return async function isAtWork(profile: string, sure = false): Promise<boolean> {
    const asked = now(); // waiting for a silent process is no pause between two questions
    try {
      const works = await ask(profile);
      silent.delete(profile);
      return works;
    } catch (error) {
      if (isRefusal(error)) return true;
      const last = now();
      const earlier = silent.get(profile);
      const since = earlier && asked - earlier.last < FORGOTTEN_AFTER_MS ? earlier.since : last;
      silent.set(profile, { since, last });
      if (last - since >= HUNG_AFTER_MS) return false;
      if (!sure) return true;
      await pause();
      return isAtWork(profile, true);
    }
  };
}
