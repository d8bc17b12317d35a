import { resolve } from 'node:path';
import { captureRootLease, onRootEpochInvalidated } from '../../roots/index.ts';
import { knowsBoxes } from '../distribution.ts';
import { skillsFolder } from '../skills/state.ts';
import { createManagedStore } from '../store/store.ts';
import { type ApplyPhase, type ApplyTrace, logManagedApplyDiagnostic } from './diagnostic.ts';
import { createOperations } from './operations.ts';
import type { ManagedConfigSession, ManagedSessionOptions, SessionResult } from './types.ts';

interface Owner {
  stop(): void;
  /** Settles when it writes no more; nothing when it is idle. */
  working(): Promise<unknown> | undefined;
}

/** The newest session of each data root, until it is stopped and has finished its work. */
const owners = new Map<string, Owner>();

/**
 * Stops the data root's earlier session, and waits for what that was doing before it does anything itself.
 * Throws "profile-path-required" or "profile-outside-root" for a folder that is no profile of the root.
 */
export function createManagedConfigSession(options: ManagedSessionOptions): ManagedConfigSession {
  const root = resolve(options.identityRoot);
  const isEnabled = knowsBoxes(options.artifact);
  const earlier = isEnabled ? owners.get(root) : undefined;
  let inherited = earlier?.working();
  earlier?.stop();

  const stopping = new AbortController();
  const lease = captureRootLease(options.locked);
  const current = () => !stopping.signal.aborted && lease();
  const store = createManagedStore(options.profileDir, options.artifact, root);
  const operations = createOperations({ ...options, identityRoot: root }, store, current);
  let inFlight: Promise<void> | undefined;

  const owner: Owner = { stop, working: () => inFlight ?? inherited };
  const unsubscribe = isEnabled ? onRootEpochInvalidated(stop) : undefined;
  if (isEnabled) owners.set(root, owner);
  void inherited?.then(() => {
    inherited = undefined;
    leaveWhenDone();
  });

  function stop(): void {
    stopping.abort();
    unsubscribe?.();
    leaveWhenDone();
  }

  function leaveWhenDone(): void {
    if (stopping.signal.aborted && !owner.working() && owners.get(root) === owner) owners.delete(root);
  }

  async function run(
    operation: (trace: ApplyTrace) => Promise<SessionResult>,
    phase?: ApplyPhase,
  ): Promise<SessionResult> {
    const trace: ApplyTrace = { stage: 'entry' };
    const logged = (result: SessionResult, threw = false) => {
      if (phase) logManagedApplyDiagnostic(phase, trace, result, threw);
      return result;
    };
    if (!isEnabled) return logged({ status: 'disabled' });
    if (!current()) return logged({ status: 'stopped' });
    if (inFlight) return logged({ status: 'busy' });
    const done = Promise.withResolvers<void>();
    inFlight = done.promise;
    try {
      await inherited;
      return logged(current() ? await operation(trace) : { status: 'stopped' });
    } catch {
      // The error's own text may quote a file with keys in it.
      return logged({ status: current() ? 'runtime-not-clean' : 'stopped' }, true);
    } finally {
      inFlight = undefined;
      done.resolve();
      leaveWhenDone();
    }
  }

  /** For what concerns no engine, and so needs no admission. */
  const mayNote = () => current() && !owner.working() && !operations.needsRecovery();

  return {
    signal: stopping.signal,
    stop,
    start: async () => (await run(operations.start)).status,
    apply(given) {
      const input = { ...structuredClone(given), ...(given.skills && { skillDirectory: skillsFolder(root) }) };
      return run((trace) => operations.apply(input, trace), input.skills ? 'background-apply' : 'models-apply');
    },
    disconnect: async (serial) => (await run(() => operations.disconnect(serial))).status,
    async follow(box, isOffered, offer) {
      const changed: string[] = [];
      const { status } = await run(() => operations.follow(box, isOffered, changed, offer));
      return { status, changed };
    },
    rememberBox: (previous, next) => mayNote() && store.rememberBox(previous, next, current),
    allow: (serial, offers) => mayNote() && store.allow(serial, offers, current),
  };
}
