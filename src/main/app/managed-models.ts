import type { Events, SendEvent } from '../../bridge/index.ts';
import { rawRelayEnv, realignRoute, refreshAndReconcileWithdrawnDefaultModel } from '../cloud/index.ts';
import type { EngineRenewal } from '../engine-renewal/index.ts';
import { ensureManagedModel } from '../model-library/index.ts';
import { getActiveProfileNameSync } from '../profile-paths/index.ts';
import { bootstrapFirstInstallModel } from '../profiles/index.ts';
import type { StageLog } from './stages.ts';

export type ManagedModels = ReturnType<typeof createManagedModels>;

/** What a start and an installation do for the maker's models. The window never waits for the maker's server. */
export function createManagedModels(renewal: EngineRenewal, send: SendEvent) {
  async function settleDefaultModel(stages: StageLog): Promise<void> {
    stages.note('model-bootstrap-enter');
    const outcome = await bootstrapFirstInstallModel();
    stages.note('model-bootstrap-return');
    if (outcome !== 'unchanged' || !rawRelayEnv()) return;
    stages.note('model-reconcile-enter');
    await refreshAndReconcileWithdrawnDefaultModel(getActiveProfileNameSync());
    stages.note('model-reconcile-return');
  }

  async function provision(): Promise<void> {
    if (!rawRelayEnv()) return;
    await renewal.provisionAtStart();
    send('chat-readiness-invalidated');
  }

  return {
    /** Does at once what must come before any engine, and leaves the rest running beside the window. */
    beforeWindow(stages: StageLog): void {
      settleDefaultModel(stages).catch((error) => console.warn('[model-default] not settled:', error.message));
      restoreShippedModels();
      realignRoute(getActiveProfileNameSync()); // a key of the user's own must not go to the relay
    },
    provision,
    watchToken: () => renewal.watchRelayToken(() => void send('chat-readiness-invalidated')),
    async afterInstallation(): Promise<void> {
      await bootstrapFirstInstallModel();
      restoreShippedModels();
      send('chat-readiness-invalidated'); // a page that stands already knows nothing of the keys and the model
      await provision();
    },
    tellPage(...change: Events['model-library-changed']): void {
      send('model-library-changed', ...change);
      send('chat-readiness-invalidated');
    },
  };
}

function restoreShippedModels(): void {
  try {
    ensureManagedModel(rawRelayEnv()?.newApiBaseUrl);
  } catch (error) {
    // A library that can't be written must not keep the window shut.
    console.warn('[models] the shipped models were not saved:', (error as Error).message);
  }
}
