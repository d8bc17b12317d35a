import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import { t } from '../../i18n/index.ts';
import { createLatest } from '../../latest.ts';
import { refusalOf } from '../../refusal.ts';
import { failed, type Outcome, type PaneScope } from '../outcome.tsx';
import { createPaneStore } from '../pane-store.ts';

const GENERATED_SHOWN_MS = 4000;

interface ServerKeyState {
  /** Of which engine `missing` tells. */
  engine?: string;
  missing?: boolean;
  generating?: boolean;
  outcome?: Outcome;
}

/** Whether the profile's gateway lacks its key, and the making of one. */
export function createServerKeyStore({ profile, tell }: PaneScope) {
  const api = window.ostrelAPI;
  const { change, ...store } = createPaneStore<ServerKeyState>({});
  const readings = createLatest();
  return {
    ...store,
    async load({ mode, identityRevision: engine }: PublicConnectionConfig): Promise<void> {
      const isNewest = readings.begin();
      if (engine !== store.get().engine) change({ engine, missing: undefined });
      // On an SSH host the gateway gets a key before it starts, so that only one that runs can need the user's.
      const willGetOne = mode === 'ssh' && (await api.isGatewayStopped(profile).catch(() => true));
      const status = await api.getApiServerKeyStatus(profile).catch(() => undefined); // no warning on a guess
      if (isNewest()) change({ missing: !willGetOne && status?.hasKey === false });
    },
    async generate(): Promise<void> {
      change({ generating: true, outcome: undefined });
      try {
        await api.generateApiServerKey(profile);
        change({ missing: false, outcome: tell({ tone: 'ok', text: t('settings.apiGenerated') }) });
        setTimeout(() => change({ outcome: undefined }), GENERATED_SHOWN_MS);
      } catch (failure) {
        if (refusalOf(failure) === 'gateway-key-runtime-not-converged') {
          change({ missing: false, outcome: tell(failed(t('gateway.keyNotInForce'))) });
        } else change({ outcome: tell(failed(t('settingsPanes.keyNotGenerated'), failure)) });
      }
      change({ generating: false });
    },
  };
}
