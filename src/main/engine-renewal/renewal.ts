import { setTimeout as wait } from 'node:timers/promises';
import { whenProfileRuntimeSettled } from '../engine-state/index.ts';

/** "waiting": the process is at work, and the renewal follows by itself. */
export type RenewalResult = 'renewed' | 'waiting' | 'failed';

interface RenewalParts {
  /** Never rejects. */
  isAtWork(profile: string): Promise<boolean>;
  /**
   * Ends the process, and asks `isIdle` just before. "busy" when it works after all, or when somebody else is changing the
   * profile's engine.
   */
  renew(profile: string, isIdle: () => Promise<boolean>): Promise<'renewed' | 'busy' | 'failed'>;
  pollMs?: number;
  /** Work may take hours: looks become rarer until then. */
  slowestMs?: number;
}

interface Renewal {
  /** From "begun" on, the new process may have read the files already. */
  phase: 'asking' | 'waiting' | 'begun';
  answer: PromiseWithResolvers<RenewalResult>;
  ended: Promise<void>;
}

/** `waits` is called whenever work is seen. */
export async function whenIdle(
  isAtWork: () => Promise<boolean>,
  { pollMs, slowestMs }: { pollMs: number; slowestMs: number },
  waits = () => {},
): Promise<void> {
  let pause = pollMs;
  for (let justWorked = false; ; ) {
    const works = await isAtWork();
    // Between a turn and the message that was queued behind it, a chat only looks idle.
    if (!works && !justWorked) return;
    if (works) waits();
    // Not far behind the end of the work, or a messenger's next words begin some more.
    pause = works ? Math.min(pause * 1.2, slowestMs) : pollMs;
    justWorked = works;
    await wait(pause, undefined, { ref: false });
  }
}

/** Engine processes read their settings once. This replaces those of one kind after a change, but never at work. */
export function createRenewals({ isAtWork, renew, pollMs = 500, slowestMs = pollMs }: RenewalParts) {
  const renewals = new Map<string, Renewal>();
  const pace = { pollMs, slowestMs };

  /** Call it after the write. Several changes in a row share one renewal. Never rejects. */
  function renewWhenIdle(profile: string): Promise<RenewalResult> {
    const earlier = renewals.get(profile);
    if (earlier && earlier.phase !== 'begun') return earlier.answer.promise;
    const renewal: Renewal = {
      phase: 'asking',
      answer: Promise.withResolvers(),
      ended: Promise.resolve(earlier?.ended).then(() => carryOut(profile, renewal)),
    };
    renewals.set(profile, renewal);
    return renewal.answer.promise;
  }

  async function carryOut(profile: string, renewal: Renewal): Promise<void> {
    const waits = () => {
      renewal.phase = 'waiting';
      renewal.answer.resolve('waiting');
    };
    let why: unknown = 'a process resisted';
    const attempt = () =>
      renew(profile, async () => !(await isAtWork(profile))).catch((error) => {
        why = error;
        return 'failed' as const;
      });
    let outcome: Awaited<ReturnType<typeof attempt>>;
    for (;;) {
      await whenIdle(() => whenProfileRuntimeSettled(profile).then(() => isAtWork(profile)), pace, waits);
      renewal.phase = 'begun';
      outcome = await attempt();
      if (outcome !== 'busy') break;
      waits();
      if (renewals.get(profile) !== renewal) return; // a later change has asked for another one, which waits for this
      await wait(pollMs, undefined, { ref: false });
    }
    if (outcome === 'failed') console.error('[providers] credential runtime convergence failed:', profile, why);
    if (renewals.get(profile) === renewal) renewals.delete(profile);
    renewal.answer.resolve(outcome);
  }

  return {
    renewWhenIdle,
    /** Resolves once no change of the profile waits for its process any more. */
    async whenRenewed(profile: string): Promise<void> {
      while (renewals.has(profile)) await renewals.get(profile)?.ended;
    },
    isWaiting: (profile: string) => renewals.get(profile)?.phase === 'waiting',
  };
}
