import type { Requests } from '../../platform/types.ts';
import type { RootLease } from '../roots/index.ts';
import { staleDeleteAcknowledgement, staleOrgSwitchAcknowledgement } from './stale-replies.ts';

/** The page recognises this word in the message of a failed call. */
const ROOT_LOCKED_ERROR = 'root-locked';

/** Served whatever the lock says: how to sign in, how to get out, and what the lock screen itself needs. */
export const LOCK_ALLOWED_CHANNELS: ReadonlySet<string> = new Set([
  'auth-status',
  'auth-send-code',
  'auth-verify',
  'auth-login-ending',
  'auth-logout',
  'login-gate-status',
  'login-gate-dismiss',
  'relay-managed-login-required',
  'data-root-status',
  'get-locale',
  'set-locale',
  'get-app-version',
  'quit-app',
  'auth-recovery-restart',
  'auth-recovery-guest',
  'open-external',
]);

/** Wraps the reply of a handler that changes the root itself, so that the guard judges it by its own rules. */
type ControlCompletion = (reply: unknown) => object;

interface RootLockGuardParts {
  captureRootLease: (locked: () => boolean) => RootLease;
  /** Whether the switch that was given the operation vouches for this reply. */
  consumeSwitchProof: (reply: unknown, operation: object) => boolean | undefined;
}

export function createRootLockGuard({ captureRootLease, consumeSwitchProof }: RootLockGuardParts) {
  const guards = new WeakMap<Requests, { unavailable: () => boolean }>();
  const switches = new WeakMap<object, { reply: unknown; lease: RootLease; operation: object }>();
  const deletions = new WeakMap<object, { reply: unknown; lease: RootLease }>();

  /** Guards every call that is registered from now on; a second time it only replaces the predicate. */
  function installRootLockIpcGuard(requests: Requests, unavailable: () => boolean): void {
    const installed = guards.get(requests);
    if (installed) {
      installed.unavailable = unavailable;
      return;
    }
    const guard = { unavailable };
    guards.set(requests, guard);
    const register = requests.handle;
    requests.handle = (channel, answer) => {
      const guarded: typeof answer = (from, ...values) =>
        serve(
          channel,
          () => answer(from, ...values),
          () => guard.unavailable(),
        );
      register.call(requests, channel, LOCK_ALLOWED_CHANNELS.has(channel) ? answer : guarded);
    };
  }

  async function serve(channel: string, answer: () => unknown, unavailable: () => boolean): Promise<unknown> {
    if (unavailable()) throw new Error(ROOT_LOCKED_ERROR);
    const lease = captureRootLease(unavailable);
    let reply: unknown;
    try {
      reply = await answer();
    } catch (error) {
      throw lease() ? error : new Error(ROOT_LOCKED_ERROR);
    }
    const settled = settleControl(channel, reply, unavailable);
    if (settled) return settled.reply;
    if (!lease()) throw new Error(ROOT_LOCKED_ERROR);
    return reply;
  }

  /** Nothing for an ordinary reply. The two channels move the epoch themselves, so the guard's lease can't judge them. */
  function settleControl(channel: string, envelope: unknown, unavailable: () => boolean): { reply: unknown } | null {
    if (typeof envelope !== 'object' || envelope === null) return null;
    const switched = channel === 'org:switch' ? switches.get(envelope) : undefined;
    if (switched) {
      switches.delete(envelope);
      const { reply, operation } = switched;
      const proven = consumeSwitchProof(reply, operation);
      if (proven) return { reply: staleOrgSwitchAcknowledgement(reply) };
      const doubtful = proven === false || claimsSuccess(reply) || !switched.lease() || unavailable();
      return { reply: doubtful ? { ok: false, error: 'org-context-changed' } : reply };
    }
    const deleted = channel === 'auth-delete-account' ? deletions.get(envelope) : undefined;
    if (!deleted) return null;
    deletions.delete(envelope);
    const { reply, lease } = deleted;
    return { reply: lease() && !unavailable() ? reply : staleDeleteAcknowledgement(reply) };
  }

  /** Captured right before the switch starts; `operation` goes to the switch, which vouches for its result with it. */
  function captureOrgSwitchControlCompletion(): ControlCompletion & { operation: object } {
    const lease = captureRootLease(never);
    const operation = Object.freeze({});
    const complete = (reply: unknown) => {
      const envelope = {};
      switches.set(envelope, { reply, lease, operation });
      return envelope;
    };
    return Object.assign(complete, { operation });
  }

  /** Captured first thing inside the deletion. */
  function captureAuthDeleteControlCompletion(): ControlCompletion {
    const lease = captureRootLease(never);
    return (reply) => {
      const envelope = {};
      deletions.set(envelope, { reply, lease });
      return envelope;
    };
  }

  return { installRootLockIpcGuard, captureOrgSwitchControlCompletion, captureAuthDeleteControlCompletion };
}

const never = () => false;

const claimsSuccess = (reply: unknown) =>
  typeof reply === 'object' && reply !== null && 'ok' in reply && reply.ok === true;
