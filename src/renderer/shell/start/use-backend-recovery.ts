import { useCallback, useEffect, useRef, useState } from 'react';
import type { InstallTarget } from '../../../bridge/channels/install.ts';
import type { LocalBackendFailure } from '../../../shared/engine/local-failure.ts';
import { confirmLocalBackendRecovery, confirmLocalBackendRepair } from '../../engine/index.ts';

export interface BackendRecovery {
  failure: LocalBackendFailure;
  /** Whether the engine is known to lack a component. */
  state: 'checking' | 'missing' | 'unconfirmed';
}

interface Repair {
  failure: LocalBackendFailure;
  started: boolean;
}

/** From a local engine that didn't start, over the banner that says so, to its repair. */
export function useBackendRecovery() {
  const [recovery, setRecovery] = useState<BackendRecovery>();
  const [repair, setRepair] = useState<Repair>();
  /** Raised whenever the failure is replaced or forgotten: what is still being asked about it no longer counts. */
  const epoch = useRef(0);
  /** A permission that comes after the dialog was closed starts nothing. */
  const closings = useRef(0);

  const clear = useCallback(() => {
    epoch.current += 1;
    setRecovery(undefined);
    setRepair((open) => (open?.started ? open : undefined));
  }, []);

  const onFailure = useCallback(async (failure: LocalBackendFailure) => {
    const mine = ++epoch.current;
    setRecovery({ failure, state: 'checking' });
    const missing = await confirmLocalBackendRecovery(failure);
    if (epoch.current === mine) setRecovery({ failure, state: missing ? 'missing' : 'unconfirmed' });
  }, []);

  useEffect(() => window.ostrelAPI.onConnectionConfigChanged(clear), [clear]);
  useEffect(() => window.ostrelAPI.onRootContextInvalidated(clear), [clear]);

  return {
    recovery,
    repair,
    onFailure,
    clear,
    openRepair: () => setRepair(recovery && { failure: recovery.failure, started: false }),
    async mayRepair(target: InstallTarget | undefined): Promise<boolean> {
      const [mine, closed] = [epoch.current, closings.current];
      const allowed = !!repair && !!target && (await confirmLocalBackendRepair(repair.failure, target.repoPath));
      if (epoch.current !== mine || closings.current !== closed) return false;
      if (!allowed) clear();
      return allowed;
    },
    startRepair(): void {
      setRepair((open) => open && { ...open, started: true });
      clear();
    },
    closeRepair(): void {
      closings.current += 1;
      setRepair(undefined);
    },
  };
}
