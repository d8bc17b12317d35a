import { setTimeout as wait } from 'node:timers/promises';
import {
  beginProfileRuntimeTransition,
  type RuntimeTransitionLease,
  whenProfileRuntimeSettled,
} from '../engine-state/index.ts';

/** "waiting": a chat is at work, and the renewal follows by itself. */
type RenewalResult = 'renewed' | 'waiting' | 'failed';

interface RenewalParts {
  /** Rejects when the server doesn't say. */
  isAtWork(profile: string): Promise<boolean>;
  /** Runs under the profile's lease, which it frees before it starts anything. False when something resisted. */
  renew(profile: string, lease: RuntimeTransitionLease): Promise<boolean>;
  pollMs?: number;
}

interface Renewal {
  /** From "begun" on, the new processes may have read the files already. */
  phase: 'asking' | 'waiting' | 'begun';
  answer: PromiseWithResolvers<RenewalResult>;
  ended: Promise<void>;
}

/** Engine processes read their settings once. This replaces them after a change, but never under a running answer. */
export function createRenewals({ isAtWork, renew, pollMs = 500 }: RenewalParts) {
  const renewals = new Map<string, Renewal>();

  /** Call it after the write. Several changes in a row share one renewal. Never rejects. */
  function renewProfileWhenIdle(profile: string): Promise<RenewalResult> {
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
    const lease = await leaseWhenIdle(profile, renewal);
    renewal.phase = 'begun';
    const outcome = await renew(profile, lease).catch((error: Error) => error.message);
    lease.release();
    if (outcome !== true)
      console.error('[providers] credential runtime convergence failed:', profile, outcome || 'a process resisted');
    if (renewals.get(profile) === renewal) renewals.delete(profile);
    renewal.answer.resolve(outcome === true ? 'renewed' : 'failed');
  }

  async function leaseWhenIdle(profile: string, renewal: Renewal): Promise<RuntimeTransitionLease> {
    let justWorked = false;
    for (;;) {
      await whenProfileRuntimeSettled(profile);
      // A server that doesn't reply has no answer to lose.
      const works = await isAtWork(profile).catch(() => false);
      // Between a turn and the message that was queued behind it, a chat only looks idle.
      const lease = works || justWorked ? null : beginProfileRuntimeTransition(profile);
      if (lease) return lease;
      if (works) {
        renewal.phase = 'waiting';
        renewal.answer.resolve('waiting');
      }
      justWorked = works;
      await wait(pollMs, undefined, { ref: false });
    }
  }

  /** Resolves once no change of the profile waits for its processes any more. */
  async function whenRenewed(profile: string): Promise<void> {
    while (renewals.has(profile)) await renewals.get(profile)?.ended;
  }

  const isWaiting = (profile: string) => renewals.get(profile)?.phase === 'waiting';

  return {
    renewProfileWhenIdle,
    whenRenewed,
    isWaiting,
    waitingProfiles: () => [...renewals.keys()].filter(isWaiting),
  };
}
