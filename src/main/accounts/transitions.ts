import type { RootLease } from '../roots/index.ts';

interface TransitionParts {
  dataRootsActive: () => boolean;
  invalidate: () => void;
  updateInFlight: () => boolean;
}

interface SwitchBusy {
  ok: false;
  error: 'switch-busy';
}

/** Keeps changes of the login and changes of the data root apart from each other and from work bound to the root. */
export function createAccountTransitions({ dataRootsActive, invalidate, updateInFlight }: TransitionParts) {
  let mutationPending = false;
  /**
   * Set by whoever switches the data root; a pending relaunch is never taken back. While `admitting`, a change of the
   * work identity is being checked, and no answer may begin.
   */
  const rootTransition = { busy: false, relaunchPending: false, admitting: false };
  const proofs = new WeakMap<object, { operation: object; current: RootLease }>();

  const accountTransitionBlocked = () => rootTransition.busy || rootTransition.relaunchPending;
  const isRelaunchPending = () => rootTransition.relaunchPending;
  const authBusy = () => dataRootsActive() && (mutationPending || accountTransitionBlocked());

  /** Runs a sign-in, a sign-out or the like alone; everything bound to the root is locked meanwhile. */
  async function withAuthMutation<Reply>(action: () => Promise<Reply>): Promise<Reply | SwitchBusy> {
    if (updateInFlight() || authBusy()) return { ok: false, error: 'switch-busy' };
    if (!dataRootsActive()) return action();
    mutationPending = true;
    try {
      invalidate();
      return await action();
    } finally {
      mutationPending = false;
    }
  }

  /** Proves later that this very result came from the switch that was given the operation. */
  function registerIdentitySwitchProof(result: object, operation: object, current: RootLease): void {
    proofs.set(result, { operation, current });
  }

  /** Whether nothing moved since the result was formed; undefined without a proof. A proof is taken once. */
  function consumeIdentitySwitchProof(result: unknown, operation: object): boolean | undefined {
    if (typeof result !== 'object' || result === null) return undefined;
    const proof = proofs.get(result);
    if (proof?.operation !== operation) return undefined;
    proofs.delete(result);
    return proof.current();
  }

  return {
    rootTransition,
    accountTransitionBlocked,
    isRelaunchPending,
    authBusy,
    withAuthMutation,
    registerIdentitySwitchProof,
    consumeIdentitySwitchProof,
  };
}
