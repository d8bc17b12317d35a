import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { managedProviderSlot } from '../../../shared/models/managed-route.ts';
import { isRootLockedFast } from '../../accounts/index.ts';
import { getConfigValue, getModelConfig, readEnv } from '../../engine-files/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { type CatalogContext, catalogContext } from '../catalog/context.ts';
import { refreshModelCatalog } from '../catalog/refresh.ts';
import { betweenModelChanges, catalogDefaultRoute, makeDefault, shippedDefaultRoute } from './choice.ts';
import { isDefaultProfileInUse } from './reservation.ts';
import { isCatalogDefaultPending, modelDigest, readState, removeState, writeState } from './state.ts';

/** "selection-required": an installation that never ended still owns the choice. */
export type FirstModelOutcome = 'unchanged' | 'applied' | 'selection-required';

let flight: Promise<FirstModelOutcome> | undefined;

/**
 * Gives a default profile that has neither a model nor a key the catalog's default, or else the shipped one: once, and
 * never over somebody's choice. Whoever asks meanwhile shares the run. Never rejects.
 */
export function chooseFirstModel(): Promise<FirstModelOutcome> {
  flight ??= chooseIfOwed()
    .catch((error: Error) => {
      console.warn('[model-default] the first model was not chosen:', error.message);
      return 'unchanged' as const;
    })
    .finally(() => {
      flight = undefined;
    });
  return flight;
}

/** The run that may be about to give the profile its model. */
export const catalogDefaultSettlement = (profile: string) => (profile === 'default' ? flight : undefined);

async function chooseIfOwed(): Promise<FirstModelOutcome> {
  if (!existsSync(enginePaths.OSTREL_REPO) || !isDefaultProfileInUse()) return 'unchanged';
  const prior = readState();
  if (prior === 'damaged') return 'unchanged';
  if (prior?.status === 'reserved') return 'selection-required';
  const context = catalogContext('default');
  const isOwed = prior ? isCatalogDefaultPending('default') : hasNoRoute();
  if (!context || !isOwed || hasPersonalKey()) return 'unchanged';

  writeState({ status: 'pending', modelDigest: modelDigest(), generation: prior?.generation ?? randomUUID() });
  // The window is open meanwhile. Whatever the user does there comes first, and a choice still owed waits for the next run.
  const isStillOwed = () =>
    !isRootLockedFast() &&
    isDefaultProfileInUse() &&
    isCatalogDefaultPending('default') &&
    !hasPersonalKey() &&
    hasSameEndpoints(context);
  const fetched = await refreshModelCatalog(context, isStillOwed);
  const catalog = fetched?.version === 'unversioned' ? undefined : fetched;

  return betweenModelChanges('default', () => {
    if (!isStillOwed()) return 'unchanged';
    const models = catalog?.models ?? [];
    const defaults = models.filter((row) => row.isDefault);
    const route = catalogDefaultRoute(defaults, models, context) ?? shippedDefaultRoute(context);
    if (!route) {
      removeState();
      return 'unchanged';
    }
    makeDefault(route, 'default');
    writeState({ status: 'applied', modelDigest: modelDigest(), revision: catalog?.version ?? 'seed-fallback' });
    return 'applied';
  });
}

function hasNoRoute(): boolean {
  const { provider, model, baseUrl } = getModelConfig('default');
  return !model.trim() && !baseUrl.trim() && managedProviderSlot(provider) === 'deepseek';
}

function hasPersonalKey(): boolean {
  const isKey = ([name, value]: [string, string | undefined]) =>
    name.endsWith('_API_KEY') && name !== 'API_SERVER_KEY' && value?.trim();
  return Object.entries(readEnv('default')).some(isKey) || Boolean(getConfigValue('model.api_key', 'default'));
}

function hasSameEndpoints({ identityUrl, managedBaseUrl }: CatalogContext): boolean {
  const now = catalogContext('default');
  return now?.identityUrl === identityUrl && now.managedBaseUrl === managedBaseUrl;
}
