import { isApiMode, isSameModelAndEndpoint, type ModelConfig } from '../../../../shared/models/model-route.ts';
import { fieldsOf } from '../../../../shared/record.ts';
import { editModelRoute, effectiveBaseUrl } from '../../../engine-files/index.ts';
import { validateModelRouteBaseUrl } from '../../../models/index.ts';
import type { YamlSession } from '../../../shared-files/index.ts';
import {
  type FarDefaultModel,
  ManagedRuntimeOwnerUnavailableError,
  requestedManagedCredentialSlot,
} from '../../model-change.ts';
import { farProfile } from './far-profile.ts';

export function routeOf(config: Pick<YamlSession, 'getText'>): ModelConfig {
  const field = (name: string) => config.getText(['model', name]) ?? '';
  const apiMode = field('api_mode');
  return {
    provider: field('provider') || 'auto',
    model: field('default') || config.getText('model') || '',
    baseUrl: field('base_url'),
    ...(apiMode && { apiMode }),
  };
}

/** Also where only one names the provider's own address. */
export const isSameDefault = (one: ModelConfig, other: ModelConfig): boolean =>
  isSameModelAndEndpoint({ ...one, baseUrl: effectiveBaseUrl(one) }, { ...other, baseUrl: effectiveBaseUrl(other) });

/** Without a wish, a route keeps its API mode, and another route doesn't inherit it. */
const apiModeAfter = (previous: ModelConfig, route: ModelConfig): string =>
  route.apiMode ?? (isSameDefault(previous, route) && isApiMode(previous.apiMode) ? previous.apiMode : '');

/** The `model` block of the profile's `config.yaml`, which the engine reads for each new conversation. */
export const sshDefaultModel: FarDefaultModel = {
  read: async (profile) => routeOf(await (await farProfile(profile)).config()),

  async write(route, profile, newSessionsOnly) {
    // The relay's credential stays on this machine.
    if (requestedManagedCredentialSlot(route, profile)) throw new ManagedRuntimeOwnerUnavailableError();
    const far = await farProfile(profile);
    let previous: ModelConfig = route;
    await far.editConfig((config) => {
      const refusal = validateModelRouteBaseUrl(route.provider, route.baseUrl, fieldsOf(config.get([])));
      if (refusal) throw new Error(`unsafe-model-route:${refusal}`);
      previous = routeOf(config);
      const isSame = isSameDefault(previous, route);
      const supportsVision = isSame ? undefined : null;
      // No key is copied out of `.env`: on a server, others may be able to read this file.
      editModelRoute(config, { ...route, apiMode: apiModeAfter(previous, route), supportsVision }, {});
      // The engine there may know its provider by another address than this application does.
      if (!route.baseUrl) config.remove('model.base_url');
    });

    const found = routeOf(await far.config());
    const holds = (read: ModelConfig) =>
      isSameDefault(read, route) && (read.apiMode ?? '') === apiModeAfter(previous, route);
    if (!holds(found)) return false;
    if (previous.provider === found.provider && previous.model === found.model && !holds(previous)) newSessionsOnly();
    return true;
  },
};
