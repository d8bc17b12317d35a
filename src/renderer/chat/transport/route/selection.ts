import type { RouteParams } from '../../../../shared/dashboard/protocol.ts';
import { managedProviderSlot } from '../../../../shared/models/managed-route.ts';
import {
  type CheckedRoute,
  type ModelApiMode,
  type ModelRoute,
  normalizeModelBaseUrl,
  normalizeOptionalModelApiMode,
} from '../../../../shared/models/model-route.ts';
import { LOCAL_PRESETS } from '../../../../shared/models/providers.ts';
import { t } from '../../../i18n/index.ts';

/** What the page says of its model. */
export interface RouteInput {
  provider?: string;
  model?: string;
  modelBaseUrl?: string;
  modelApiMode?: string;
  supportsVision?: boolean;
}

/** The chat's choice in the engine's words. Absent and empty API mode are two different choices. */
export interface SelectedRoute extends CheckedRoute {
  supportsVision?: boolean;
}

export function selectedRoute(input: RouteInput): SelectedRoute {
  const provider = dashboardProviderForAgent(input.provider ?? '');
  const baseUrl = (input.modelBaseUrl ?? '').trim();
  const apiMode = effectiveDashboardApiMode(provider, baseUrl, input.modelApiMode);
  return {
    provider,
    model: (input.model ?? '').trim(),
    baseUrl,
    ...(apiMode !== undefined && { apiMode }),
    ...(typeof input.supportsVision === 'boolean' && { supportsVision: input.supportsVision }),
  };
}

/** False when the choice is the engine's: then nothing is switched. */
export function namesModel({ provider, model }: SelectedRoute): boolean {
  return provider !== '' && provider !== 'auto' && model !== '';
}

/** The engine knows one of the managed providers by another id than the rest of the world. */
function dashboardProviderForAgent(provider: string): string {
  return managedProviderSlot(provider) === 'zai' ? 'zai' : provider.trim();
}

/** Servers on the user's machine speak one mode, whatever the engine would make of their address. */
function effectiveDashboardApiMode(
  provider: string,
  baseUrl: string,
  apiMode: string | undefined,
): '' | ModelApiMode | undefined {
  if (apiMode !== undefined) return normalizeOptionalModelApiMode(apiMode);
  const address = normalizeModelBaseUrl(baseUrl);
  if (address === '') return undefined;
  const preset = LOCAL_PRESETS.find((it) => it.group === 'local' && normalizeModelBaseUrl(it.baseUrl) === address);
  return preset && (provider === 'custom' || provider === preset.id) ? 'chat_completions' : undefined;
}

/** The model that a new or resumed session is asked to run. */
export function routeParams(route: SelectedRoute): RouteParams {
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
export function dashboardModelConfigValue({ provider, model }: SelectedRoute): string {
  if (![provider, model].every(isPlainId)) throw new Error(t('errors.modelNameUnusable'));
  return `${model} --provider ${provider} --session`;
}

const isPlainId = (id: string): boolean => !/[\r\n]|^-|\s--/.test(id);

/** Two choices are the same route exactly when these texts are equal. */
export function dashboardClientRouteIdentity({ provider, model, modelBaseUrl, modelApiMode }: RouteInput): string {
  return [
    dashboardProviderForAgent(provider ?? ''),
    model ?? '',
    normalizeModelBaseUrl(modelBaseUrl),
    modelApiMode ?? '<api-mode-omitted>',
  ].join('\n');
}

/** The page's text for a proven route, once it has made it its own. */
export function pinIdentity({ provider, model, baseUrl, apiMode }: ModelRoute): string {
  return dashboardClientRouteIdentity({
    provider,
    model,
    modelBaseUrl: baseUrl,
    ...(apiMode !== undefined && { modelApiMode: apiMode }),
  });
}
