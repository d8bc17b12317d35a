import { setTimeout as wait } from 'node:timers/promises';

/** Nothing for what isn't ready in time: it goes on, and the next run of the session finds it. */
export type WaitFor = <T>(
  what: string,
  begin: (signal: AbortSignal) => Promise<T>,
  isKept?: (result: T) => boolean,
) => Promise<T | undefined>;

interface Patience {
  session: AbortSignal;
  /** The user's, which ends all that goes on. */
  cancel?: AbortSignal;
  /** Of the run that waits. */
  signal: AbortSignal;
  ms: number;
  /** Gets what wasn't ready. */
  putOff: Promise<unknown>[];
}

/** By session, with which it ends. Begun anew in each run, a large download over a poor line would never end. */
const goingOn = new WeakMap<AbortSignal, Map<string, { result: Promise<unknown>; ending: AbortController }>>();

/** All that is asked here shares the time, which begins now. What is begun must not reject. */
export function besideRun({ session, cancel, signal, ms, putOff }: Patience): WaitFor {
  const works = goingOn.get(session) ?? new Map();
  goingOn.set(session, works);
  const enough = wait(ms, undefined, { ref: false, signal }).catch(() => undefined);
  function endAll(): void {
    for (const { ending } of works.values()) ending.abort();
    works.clear();
  }
  cancel?.addEventListener('abort', endAll, { once: true });

  return async (what, begin, isKept = () => true) => {
    if (signal.aborted) return undefined;
    if (!works.has(what)) {
      const ending = new AbortController();
      const work = { ending, result: begin(AbortSignal.any([session, ending.signal])) };
      works.set(what, work);
      void work.result.then((it) => isKept(it) || works.delete(what));
    }
    const { result } = works.get(what);
    const ready = await Promise.race([result, enough]);
    if (ready === undefined) putOff.push(result);
    else works.delete(what);
    return ready;
  };
}
