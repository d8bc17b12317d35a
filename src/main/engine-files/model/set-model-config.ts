import {
  CUSTOM_API_KEY_ENV,
  envKeyForCustomProvider,
  isLocalBaseUrl,
  personalCredentialSlot,
} from '../../../shared/models/provider-keys.ts';
import { canonicalProviderBaseUrl } from '../../../shared/models/providers.ts';
import type { SavedModel } from '../../../shared/models/saved-model.ts';
import { changeConfig } from '../settings/config-file.ts';
import { readEnv } from '../settings/env-file.ts';
import { isMapping } from '../yaml/document.ts';
import { editYamlNode, emptyYamlNode } from '../yaml/edit.ts';
import { atPath, parseNodes, type YamlNode } from '../yaml/nodes.ts';
import { pathsOfKey, scalarText } from '../yaml/scalars.ts';
import { contextLookupEndpoint, providerContextRouteKey } from './context-endpoint.ts';
import { reconcileLibraryDefaultWindow, reconcileProviderContextWindows } from './context-windows.ts';

/** What is left out stays as it is, or goes when it belonged to the old route; null or an empty text takes it away. */
export interface NewModelConfig {
  provider: string;
  model: string;
  /** Empty for the provider's own endpoint. */
  baseUrl: string;
  contextLength?: number | null;
  apiMode?: string | null;
  supportsVision?: boolean | null;
  managedDefaultProof?: string | null;
  /** The saved models, and the one whose context window the profile is to take over. */
  library?: { models: readonly SavedModel[]; selected?: SavedModel };
}

/** Makes a route the profile's active one. */
export function setModelConfig(route: NewModelConfig, profile?: string | null): void {
  const { provider, model, baseUrl, contextLength, apiMode, supportsVision, managedDefaultProof, library } = route;
  const effectiveUrl = baseUrl || canonicalProviderBaseUrl(provider) || '';
  const apiKey = pickAutoApiKeyForCustomProvider(provider, baseUrl, profile);
  changeConfig(profile, (text = '') => {
    const old = modelFields(parseNodes(text));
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

    const keepsWindow = contextLength === undefined && isSameWindow;
    let edited = withModelFields(text, {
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
    edited = withRoutingSwitches(edited);
    if (!library) return edited;

    const affected = new Set([providerContextRouteKey({ provider, model, baseUrl: effectiveUrl })]);
    const selectedId = library.selected?.contextLength ? library.selected.id : undefined;
    edited = reconcileProviderContextWindows(edited, profile, affected, library.models, selectedId);
    return reconcileLibraryDefaultWindow(edited, profile, affected, library.models, selectedId);
  });
}

/** Where the switch for the engine's own answers may stand. Platforms have switches of the same name. */
const OWN_STREAMING = [['streaming'], ['model', 'streaming'], ['display', 'streaming'], ['agent', 'streaming']];

type ModelFields = Partial<Record<string, string>>;

function modelFields(config: YamlNode | undefined): ModelFields {
  const names = ['provider', 'default', 'base_url', 'api_mode', 'desktop_managed_default_proof'];
  return Object.fromEntries(names.map((name) => [name, scalarText(config, ['model', name]) || undefined]));
}

/** Sets the fields of the `model` block, and removes those without a value. */
function withModelFields(text: string, fields: Record<string, unknown>): string {
  const given = Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
  const block = atPath(parseNodes(text), ['model'])?.value;
  // A single name in place of the block, or nothing at all: there is nothing to keep.
  if (!isMapping(block) || Object.keys(block).length === 0)
    return editYamlNode(emptyYamlNode(text, ['model']), ['model'], given);
  const set = (before: string, name: string, value: unknown) =>
    editYamlNode(before, ['model', name], value, { preserveCollectionLayout: true });
  const edited = Object.entries(fields).reduce((before, [name, value]) => set(before, name, value), text);
  // What the block inherits (`<<: *base`) can't be removed, only overruled: else the old key goes to the new vendor.
  const left = atPath(parseNodes(edited), ['model'])?.value;
  const inherited = Object.keys(fields).filter((name) => !(name in given) && isMapping(left) && left[name] != null);
  return inherited.reduce((before, name) => set(before, name, null), edited);
}

/** The user's choice of a model must not be overruled by the engine's own routing, and answers have to stream. */
function withRoutingSwitches(text: string): string {
  const root = parseNodes(text);
  const routing = pathsOfKey(root, 'smart_model_routing')
    .map((path) => [...path, 'enabled'])
    .filter((path) => atPath(root, path)?.value === true);
  const streaming = OWN_STREAMING.find((path) => atPath(root, path)?.kind === 'scalar');
  const switched = routing.reduce((edited, path) => editYamlNode(edited, path, false), text);
  return streaming ? editYamlNode(switched, streaming, true) : switched;
}

/**
 * The engine looks for a custom endpoint's key under general names only. When the user keeps it under the endpoint's own
 * name, the route has to carry it.
 */
function pickAutoApiKeyForCustomProvider(
  provider: string,
  baseUrl: string,
  profile: string | null | undefined,
): string | undefined {
  if (provider.trim().toLowerCase() !== 'custom' || !baseUrl || isLocalBaseUrl(baseUrl)) return undefined;
  const key = envKeyForCustomProvider('', baseUrl);
  if (key === CUSTOM_API_KEY_ENV) return undefined;
  const values = readEnv(profile);
  return [personalCredentialSlot(key), key].map((name) => values[name]?.trim()).find(Boolean);
}
