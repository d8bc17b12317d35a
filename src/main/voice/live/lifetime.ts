const DRAIN_MS = 5000;

interface LifetimeActions {
  /** The call is no longer active. */
  stop(reason: string): void;
  /** Asks the service to close the session. */
  close(): void;
  finalize(reason: string): void;
}

/** The one way in which a call ends: each action runs once at most, whatever causes come and however many. */
export function createLiveCallLifetime({ stop, close, finalize }: LifetimeActions) {
  let phase: 'active' | 'draining' | 'ended' = 'active';
  let timer: NodeJS.Timeout | undefined;

  function finish(reason: string): void {
    const before = phase;
    if (before === 'ended') return;
    phase = 'ended';
    clearTimeout(timer);
    if (before === 'active') stop(reason);
    finalize(reason);
  }

  return {
    get active() {
      return phase === 'active';
    },
    /** Gives the service some seconds to tell what the call cost. */
    drain(reason: string): void {
      if (phase !== 'active') return;
      phase = 'draining';
      stop(reason);
      timer = setTimeout(finish, DRAIN_MS, `${reason}:timeout`);
      close();
    },
    finish,
  };
}
