/*
 * Keeps at most one grant under which spoken segments are judged, and spends it against limits on
 * calls, bytes and age. A grant is made once the caller still holds, a credential is found and the
 * user says yes; its token must then come with each review. A review checks the token, page and
 * account, then the input, then the budget, before it asks for a verdict. The verdict counts only
 * if the grant still holds when it arrives, and whatever ends a grant does so through its one
 * abort signal.
 */
import { randomUUID } from 'node:crypto';
import type { Caller } from '../../../platform/types.ts';
import { fieldsOf } from '../../../shared/record.ts';
import { LIVE_RATE, type LiveGuardDecision, type VoiceAccount } from '../../../shared/voice/live.ts';
import { onPageOrRootGone } from './caller-end.ts';
import type { LiveAccess } from './credential.ts';
import { judgeLiveInput } from './verdict.ts';

const BYTES_PER_SECOND = LIVE_RATE * 2;
const MAX_SEGMENT_BYTES = 32 * BYTES_PER_SECOND;
const MAX_CONTEXT = 1600;
/** What one "yes" of the user's pays for. */
const BUDGET = { calls: 60, bytes: 300 * BYTES_PER_SECOND, lifeMs: 3_600_000 };

interface LiveGuardRecord {
  token: string;
  caller: Caller;
  account: VoiceAccount;
  /** Still this grant, its page and its root, and not expired. */
  holds(): boolean;
  signal: AbortSignal;
  busy: boolean;
  used: number;
  calls: number;
  dispose(): void;
}

interface GuardDeps extends LiveAccess {
  service: string;
  isolatedLiveCandidate(): boolean;
  /** Asks the user whether utterances may be judged at their cost. */
  confirm(caller: Caller): Promise<boolean>;
}

/** Has each utterance judged before it reaches a call: one grant at a time, with a budget. */
export function createLiveGuard({ service, hold, credential, isolatedLiveCandidate, confirm }: GuardDeps) {
  let grant: LiveGuardRecord | undefined;
  let asking = false;

  async function begin(caller: Caller, account: VoiceAccount): Promise<string | null> {
    const current = hold(caller);
    // A second begin while the first is still waiting gets null, so one guard never has two
    // questions open.
    if (asking || !isolatedLiveCandidate() || !current()) return null;
    asking = true;
    try {
      // current() is asked after each await, since the caller can go while the credential is
      // sought or the user decides. The older grant is disposed of only after a yes, so a refusal
      // leaves it in force.
      const granted = (await credential(caller, account)) && current() && (await confirm(caller)) && current();
      if (!granted) return null;
      grant?.dispose();
      grant = createGrant(caller, account, current);
      return grant.token;
    } finally {
      asking = false;
    }
  }

  function createGrant(caller: Caller, account: VoiceAccount, current: () => boolean): LiveGuardRecord {
    const abort = new AbortController();
    // The timer stands still while the machine sleeps; the clock doesn't.
    const expires = Date.now() + BUDGET.lifeMs;
    // unref lets the process exit without waiting out the hour.
    const timer = setTimeout(dispose, BUDGET.lifeMs).unref();
    const stopWatching = onPageOrRootGone(caller, dispose);
    function dispose(): void {
      abort.abort();
      clearTimeout(timer);
      stopWatching();
    }
    const holds = () => !abort.signal.aborted && current() && Date.now() < expires;
    return {
      token: randomUUID(),
      caller,
      account,
      holds,
      signal: abort.signal,
      busy: false,
      used: 0,
      calls: 0,
      dispose,
    };
  }

  function grantOf({ window, document }: Caller, token: string): LiveGuardRecord | undefined {
    return grant?.token === token && grant.caller.window === window && grant.caller.document === document
      ? grant
      : undefined;
  }

  async function review(
    caller: Caller,
    account: VoiceAccount,
    token: string,
    pcm: ArrayBuffer,
    context: string,
  ): Promise<LiveGuardDecision> {
    const own = grantOf(caller, token);
    if (!own?.holds() || own.busy || !sameAccount(own.account, account)) return 'unavailable';
    if (!isSegment(pcm) || typeof context !== 'string' || context.length > MAX_CONTEXT) return 'unavailable';
    // Nine full segments of 32 seconds use 288 of the 300 seconds. A tenth full one meets the
    // limit, but one of up to 12 seconds still fits.
    if (own.calls >= BUDGET.calls || own.used + pcm.byteLength > BUDGET.bytes) return 'limit';
    // Set before the first await, so that of two reviews started together the second finds the
    // grant busy and costs nothing.
    own.busy = true;
    try {
      const route = await credential(caller, account);
      if (!route || !own.holds()) return 'unavailable';
      // Before the verdict: one that fails may be billed all the same.
      own.calls += 1;
      own.used += pcm.byteLength;
      const verdict = await judgeLiveInput(service, route.key, { pcm, context }, own.signal);
      return own.holds() ? verdict : 'unavailable';
    } finally {
      own.busy = false;
    }
  }

  return { begin, review, end: (caller: Caller, token: string) => grantOf(caller, token)?.dispose() };
}

const sameAccount = (granted: VoiceAccount, named: unknown) =>
  (['profile', 'provider', 'baseUrl', 'model'] as const).every((field) => granted[field] === fieldsOf(named)[field]);

const isSegment = (pcm: unknown) =>
  pcm instanceof ArrayBuffer && pcm.byteLength > 0 && pcm.byteLength % 2 === 0 && pcm.byteLength <= MAX_SEGMENT_BYTES;
