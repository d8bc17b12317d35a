import { setTimeout as wait } from 'node:timers/promises';

/** Nothing for what isn't ready in time: it goes on, and the next run of the session finds it. */
export type WaitFor = <T>(what: string, begin: (signal: AbortSignal) => Promise<T>) => Promise<T | undefined>;

export interface Work {
  result: Promise<unknown>;
  ending: AbortController;
}

interface Patience {
  session: AbortSignal;
  /** The user's, which ends all that goes on. */
  cancel?: AbortSignal;
  /** Of the run that waits. */
  signal: AbortSignal;
  ms: number;
  /** Gets what wasn't ready. */
  putOff: Work[];
}

/** By session, with which it ends. Begun anew in each run, a large download over a poor line would never end. */
const goingOn = new WeakMap<AbortSignal, Map<string, Work>>();

/**
 * All that is begun here shares the time, which begins now; what an earlier run has put off isn't waited for again. What is
 * begun must not reject.
 */
export function besideRun({ session, cancel, signal, ms, putOff }: Patience): WaitFor {
  const works = goingOn.get(session) ?? new Map<string, Work>();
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

  return async <T>(what: string, begin: (signal: AbortSignal) => Promise<T>) => {
    if (signal.aborted) return undefined;
    const known = works.get(what);
    const work = known ?? startWork(begin);
    works.set(what, work);
    const ready = await Promise.race([work.result as Promise<T>, known ? undefined : enough]);
    if (ready === undefined) putOff.push(work);
    else if (works.get(what) === work) works.delete(what); // after a cancel the same may have been begun anew
    return ready;
  };
}

/** What a whole run hasn't asked for again was withdrawn: it must not keep the rest waiting. */
export function endWithdrawn(session: AbortSignal, putOff: readonly Work[]): void {
  const works = goingOn.get(session);
  for (const [what, work] of works ?? []) {
    if (putOff.includes(work)) continue;
    work.ending.abort();
    works?.delete(what);
  }
}

/** Once one of them is there. What was ended is nothing to go on with. */
export const whenOneIsReady = (putOff: readonly Work[]): Promise<unknown> =>
  Promise.race(
    putOff.map(async ({ result, ending: { signal } }) => {
      await result;
      if (signal.aborted) await new Promise(() => {});
    }),
  );
