import type { RouteParams } from '../../../../shared/dashboard/protocol.ts';
import { managedProviderSlot } from '../../../../shared/models/managed-route.ts';
import {
  type CheckedRoute,
  isSameEndpoint,
  type ModelRoute,
  normalizeModelBaseUrl,
} from '../../../../shared/models/model-route.ts';
import { LOCAL_PRESETS } from '../../../../shared/models/providers.ts';
import type { SessionModelOverride } from '../../../../shared/models/session-route.ts';
import { t } from '../../../i18n/index.ts';

/** The chat's choice in the engine's words. Absent and empty API mode are two different choices. */
export function selectedRoute(input: SessionModelOverride): SessionModelOverride {
  const provider = dashboardProviderForAgent(input.provider);
  const apiMode = effectiveDashboardApiMode({ ...input, provider });
  return {
    provider,
    model: input.model.trim(),
    baseUrl: input.baseUrl.trim(),
    ...(apiMode !== undefined && { apiMode }),
    ...(typeof input.supportsVision === 'boolean' && { supportsVision: input.supportsVision }),
  };
}

/** False when the choice is the engine's: then nothing is switched. */
export function namesModel({ provider, model }: SessionModelOverride): boolean {
  return provider !== '' && provider !== 'auto' && model !== '';
}

/** The engine knows one of the managed providers by another id than the rest of the world. */
function dashboardProviderForAgent(provider: string): string {
  return managedProviderSlot(provider) === 'zai' ? 'zai' : provider.trim();
}

/** Servers on the user's machine speak one mode, whatever the engine would make of their address. */
function effectiveDashboardApiMode({ provider, baseUrl, apiMode }: CheckedRoute): CheckedRoute['apiMode'] {
  if (apiMode !== undefined) return apiMode;
  const preset = LOCAL_PRESETS.find((it) => it.group === 'local' && isSameEndpoint(it.baseUrl, baseUrl));
  return preset && (provider === 'custom' || provider === preset.id) ? 'chat_completions' : undefined;
}

/** The model that a new or resumed session is asked to run. */
export function routeParams(route: SessionModelOverride): RouteParams {
  if (!namesModel(route)) return {};
  const { provider, model, baseUrl, apiMode, supportsVision } = route;
  return {
    provider,
    model,
    ...(baseUrl && { base_url: baseUrl }),
    ...(apiMode !== undefined && { api_mode: apiMode }),
    ...(supportsVision !== undefined && { supports_vision: supportsVision }),
  };
}

/**
 * The text that switches a session's model. It is a command line to the engine, so an id that would add options
 * to it is refused.
 */
export function dashboardModelConfigValue({ provider, model }: SessionModelOverride): string {
  if (![provider, model].every(isPlainId)) throw new Error(t('errors.modelNameUnusable'));
  return `${model} --provider ${provider} --session`;
}

const isPlainId = (id: string): boolean => !/[\r\n]|^-|\s--/.test(id);

/** Two choices are the same route exactly when these texts are equal. */
export function dashboardClientRouteIdentity({ provider, model, baseUrl, apiMode }: ModelRoute): string {
  return [
    dashboardProviderForAgent(provider),
    model,
    normalizeModelBaseUrl(baseUrl),
    apiMode ?? '<api-mode-omitted>',
  ].join('\n');
}
