/** Which model a chat uses is the user's choice. Only a new offline installation without any gets its box's first. */
import type { BoxStatus } from '../../shared/boxes/status.ts';
import { type CheckedRoute, isSameEndpoint } from '../../shared/models/model-route.ts';
import { listBoxModels } from '../model-library/index.ts';
import { isPrivateOrLoopbackRoute } from '../models/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { getInstallationOrigin, markInstallationDefaultApplied } from '../roots/index.ts';
import { mayBeFirstDefault } from './first-default.ts';

/** Writes the route only if `isWanted` still holds at that moment. */
type SetFirstDefault = (route: CheckedRoute, profile: string, isWanted: () => boolean) => Promise<{ ok: boolean }>;

function selectInitialBoxModel({ profile, snapshot }: BoxStatus) {
  const first = snapshot?.models.find(({ state }) => state === 'ready');
  if (!first || getInstallationOrigin(enginePaths.OSTREL_HOME) !== true) return undefined;
  return listBoxModels(profile).find(
    (row) =>
      row.provider === first.providerKey &&
      row.model === first.modelName &&
      row.boxSource?.serialNumber === snapshot?.box.serialNumber &&
      isSameEndpoint(row.baseUrl, first.baseUrl) &&
      isNearby(row),
  );
}

/** Nobody chose the model, so it may not lead out of the office. */
const isNearby = ({ provider, baseUrl }: CheckedRoute) =>
  /^https?:\/\//i.test(baseUrl) && (provider === 'custom' || isPrivateOrLoopbackRoute(baseUrl));

export async function takeFirstBoxModel(status: () => BoxStatus, setDefault: SetFirstDefault): Promise<void> {
  try {
    const { profile, contextId } = status();
    const row = selectInitialBoxModel(status());
    if (!row) return;
    const route = { provider: row.provider, model: row.model, baseUrl: row.baseUrl };
    const isWanted = () => {
      const now = status().contextId === contextId ? selectInitialBoxModel(status()) : undefined;
      return now?.id === row.id && now.model === row.model && now.baseUrl === row.baseUrl;
    };
    if (mayBeFirstDefault(route, profile) && (await setDefault(route, profile, isWanted)).ok)
      markInstallationDefaultApplied(enginePaths.OSTREL_HOME);
  } catch {
    // The box is connected all the same, and the user picks a model.
    console.warn('[installation-origin] initial unit model not applied; existing configuration retained');
  }
}
