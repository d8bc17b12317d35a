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

/**
 * All that is begun here shares the time, which begins now; what an earlier run has put off isn't waited for again. What is
 * begun must not reject.
 */
export function besideRun({ session, cancel, signal, ms, putOff }: Patience): WaitFor {
  const works = goingOn.get(session) ?? new Map();
  goingOn.set(session, works);
  const enough = wait(ms, undefined, { ref: false, signal }).catch(() => undefined);
  function endAll(): void {
    for (const { ending } of works.values()) ending.abort();
    works.clear();
  }
  cancel?.addEventListener('abort', endAll, { once: true });
  function startWork(begin: (signal: AbortSignal) => Promise<unknown>) {
    const ending = new AbortController();
    return { ending, result: begin(AbortSignal.any([session, ending.signal])) };
  }

  return async (what, begin, isKept = () => true) => {
    if (signal.aborted) return undefined;
    const known = works.get(what);
    const work = known ?? startWork(begin);
    works.set(what, work);
    // After a cancel the same may have been begun anew.
    const forget = () => works.get(what) === work && works.delete(what);
    if (!known) void work.result.then((it: Awaited<ReturnType<typeof begin>>) => isKept(it) || forget());
    const ready = await Promise.race([work.result, known ? undefined : enough]);
    if (ready === undefined) putOff.push(work.result);
    else forget();
    return ready;
  };
}
