import type { ModelRoute } from '../../../shared/models/model-route.ts';
import {
  CUSTOM_API_KEY_ENV,
  envKeyForCustomProvider,
  isLocalBaseUrl,
  personalCredentialSlot,
} from '../../../shared/models/provider-keys.ts';
import { canonicalProviderBaseUrl } from '../../../shared/models/providers.ts';
import type { SavedModel } from '../../../shared/models/saved-model.ts';
import { isMapping, openYaml, pathsOfKey, type YamlSession } from '../../shared-files/index.ts';
import { changeConfig } from '../settings/config-file.ts';
import { readEnv } from '../settings/env-file.ts';
import type { EnvValues } from '../settings/env-text.ts';
import { contextLookupEndpoint, providerContextRouteKey } from './context-endpoint.ts';
import { reconcileLibraryDefaultWindow, reconcileProviderContextWindows } from './context-windows.ts';
import { keepKeyWithServer } from './server-keys.ts';

/** What is left out stays as it is, or goes when it belonged to the old route; null or an empty text takes it away. */
export interface NewModelConfig extends Omit<ModelRoute, 'apiMode'> {
  contextLength?: number | null;
  apiMode?: string | null;
  supportsVision?: boolean | null;
  managedDefaultProof?: string | null;
  /** The saved models, and the one whose context window the profile is to take over. */
  library?: { models: readonly SavedModel[]; selected?: SavedModel };
}

/** Makes a route the profile's active one. */
export function setModelConfig(route: NewModelConfig, profile?: string | null): void {
  const { provider, model, library } = route;
  changeConfig(profile, (text = '') => {
    const config = openYaml(text);
    editModelRoute(config, route, readEnv(profile));
    let edited = config.text();
    if (!library) return edited;

    const affected = new Set([providerContextRouteKey({ provider, model, baseUrl: effectiveBaseUrl(route) })]);
    const selectedId = library.selected?.contextLength ? library.selected.id : undefined;
    edited = reconcileProviderContextWindows(edited, profile, affected, library.models, selectedId);
    return reconcileLibraryDefaultWindow(edited, profile, affected, library.models, selectedId);
  });
}

/** The address that is written for a route. */
export const effectiveBaseUrl = ({ provider, baseUrl }: Pick<ModelRoute, 'provider' | 'baseUrl'>): string =>
  baseUrl || canonicalProviderBaseUrl(provider) || '';

/** The change of the `model` block itself, in any profile's `config.yaml`. A custom endpoint's key may be copied from `env`. */
export function editModelRoute(config: YamlSession, route: NewModelConfig, env: EnvValues): void {
  const { provider, model, baseUrl, contextLength, apiMode, supportsVision, managedDefaultProof } = route;
  const effectiveUrl = effectiveBaseUrl(route);
  const apiKey = pickAutoApiKeyForCustomProvider(provider, baseUrl, env);
  const old = modelFields(config);
  const mode = apiMode === undefined ? old.api_mode : apiMode?.trim() || undefined;
  const oldUrl = old.base_url || canonicalProviderBaseUrl(old.provider ?? '') || '';
  const isSameServer =
    old.provider?.trim().toLowerCase() === provider.trim().toLowerCase() &&
    contextLookupEndpoint(oldUrl) === contextLookupEndpoint(effectiveUrl);
  const isSameWindow = isSameServer && old.default === model && old.api_mode === mode;
  const isSameRoute =
    old.provider === provider &&
    (old.default ?? '') === model &&
    (old.base_url ?? '') === effectiveUrl &&
    old.api_mode === mode;

  if (!isSameServer) keepKeyWithServer(config);
  const keepsWindow = contextLength === undefined && isSameWindow;
  setModelFields(config, {
    provider,
    default: model,
    base_url: effectiveUrl || undefined,
    // A key that the user wrote here may be the only copy; it must not go to another server, nor be lost for this one.
    ...((apiKey || !isSameServer) && { api_key: apiKey }),
    ...(!keepsWindow && {
      context_length: contextLength && contextLength > 0 ? Math.floor(contextLength) : undefined,
      desktop_context_window_owner: undefined,
    }),
    ...(apiMode !== undefined && { api_mode: mode }),
    ...(supportsVision !== undefined && { supports_vision: supportsVision ?? undefined }),
    desktop_managed_default_proof:
      managedDefaultProof ||
      (managedDefaultProof === undefined && isSameRoute && old.desktop_managed_default_proof) ||
      undefined,
  });
  setRoutingSwitches(config);
}

/** Where the switch for the engine's own answers may stand. Platforms have switches of the same name. */
const OWN_STREAMING = [['streaming'], ['model', 'streaming'], ['display', 'streaming'], ['agent', 'streaming']];

type ModelFields = Partial<Record<string, string>>;

function modelFields(config: YamlSession): ModelFields {
  const names = ['provider', 'default', 'base_url', 'api_mode', 'desktop_managed_default_proof'];
  return Object.fromEntries(names.map((name) => [name, config.getText(['model', name]) || undefined]));
}

/** Sets the fields of the `model` block, and removes those without a value. */
function setModelFields(config: YamlSession, fields: Record<string, unknown>): void {
  // A single name in place of the block: there is nothing to keep.
  if (!isMapping(config.get('model'))) config.set('model', {});
  for (const [name, value] of Object.entries(fields)) config.set(['model', name], value);
}

/** The user's choice of a model must not be overruled by the engine's own routing, and answers have to stream. */
function setRoutingSwitches(config: YamlSession): void {
  const document = config.get([]);
  for (const path of pathsOfKey(document, 'smart_model_routing')) {
    if (config.get([...path, 'enabled']) === true) config.set([...path, 'enabled'], false);
  }
  const streaming = OWN_STREAMING.find((path) => config.getText(path) !== undefined);
  if (streaming) config.set(streaming, true);
}

/**
 * The engine looks for a custom endpoint's key under general names only. When the user keeps it under the endpoint's own
 * name, the route has to carry it.
 */
function pickAutoApiKeyForCustomProvider(provider: string, baseUrl: string, env: EnvValues): string | undefined {
  if (provider.trim().toLowerCase() !== 'custom' || !baseUrl || isLocalBaseUrl(baseUrl)) return undefined;
  const key = envKeyForCustomProvider('', baseUrl);
  if (key === CUSTOM_API_KEY_ENV) return undefined;
  return [personalCredentialSlot(key), key].map((name) => env[name]?.trim()).find(Boolean);
}
