import { useCallback, useEffect, useEffectEvent, useState } from 'react';
import type { InstallTarget } from '../../../bridge/channels/install.ts';
import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import type { LocalBackendFailure } from '../../../shared/engine/local-failure.ts';
import { confirmLocalBackendRecovery, confirmLocalBackendRepair } from '../../engine/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { createLatest } from '../../latest.ts';
import { onWindowEvent } from '../../window-events.ts';

export interface BackendRecovery {
  failure: LocalBackendFailure;
  /** Whether the engine is known to lack a component. */
  state: 'checking' | 'missing' | 'unconfirmed';
}

interface Repair {
  failure: LocalBackendFailure;
  started: boolean;
}

/** From a local engine that didn't start, over the banner that says so, to its repair. `onMain`: the main screen is shown. */
export function useBackendRecovery(onMain: boolean) {
  const { t } = useI18n();
  const [recovery, setRecovery] = useState<BackendRecovery>();
  const [repair, setRepair] = useState<Repair>();
  /** Once a failure is replaced or forgotten, what is still being asked about it no longer counts. */
  const [failures] = useState(createLatest);
  /** A permission that comes after the dialog was closed starts nothing. */
  const [dialogs] = useState(createLatest);

  const clear = useCallback(() => {
    failures.forget();
    setRecovery(undefined);
    setRepair((open) => (open?.started ? open : undefined));
  }, [failures]);

  const onFailure = useCallback(
    async (failure: LocalBackendFailure) => {
      const isCurrent = failures.begin();
      setRecovery({ failure, state: 'checking' });
      const missing = await confirmLocalBackendRecovery(failure);
      if (isCurrent()) setRecovery({ failure, state: missing ? 'missing' : 'unconfirmed' });
    },
    [failures],
  );

  /** Whoever began with another machine's engine has none here yet; only a start would notice. */
  const onConnection = useEffectEvent(async ({ mode }: PublicConnectionConfig) => {
    clear();
    if (!onMain || mode !== 'local') return;
    const isCurrent = failures.join();
    const status = await window.ostrelAPI.checkInstall().catch(() => undefined); // a message will tell
    if (!status || status.installed || !isCurrent()) return;
    const reason = t('skills.failures.engine-missing');
    await onFailure({ profileId: status.activeProfile, actualStartupFailure: true, reason });
  });
  useEffect(
    () => window.ostrelAPI.onConnectionConfigChanged((config) => void onConnection(config as PublicConnectionConfig)),
    [],
  );
  useEffect(() => window.ostrelAPI.onRootContextInvalidated(clear), [clear]);
  const failedProfile = recovery?.failure.profileId;
  useEffect(
    () => onWindowEvent('local-engine-started', ({ detail: profile }) => profile === failedProfile && clear()),
    [failedProfile, clear],
  );

  return {
    recovery,
    repair,
    onFailure,
    clear,
    openRepair: () => setRepair(recovery && { failure: recovery.failure, started: false }),
    async mayRepair(target: InstallTarget | undefined): Promise<boolean> {
      const [isCurrent, isOpen] = [failures.join(), dialogs.join()];
      const allowed = !!repair && !!target && (await confirmLocalBackendRepair(repair.failure, target.repoPath));
      if (!isCurrent() || !isOpen()) return false;
      if (!allowed) clear();
      return allowed;
    },
    startRepair(): void {
      setRepair((open) => open && { ...open, started: true });
      clear();
    },
    closeRepair(): void {
      dialogs.forget();
      setRepair(undefined);
    },
  };
}
