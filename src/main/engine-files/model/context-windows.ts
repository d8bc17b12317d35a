import { modelRouteIdentityMatches } from '../../../shared/models/model-route.ts';
import type { SavedModel } from '../../../shared/models/saved-model.ts';
import { textOf } from '../../../shared/record.ts';
import { managedProviderKeys } from '../../box-manifest/index.ts';
import { profileKey } from '../../profile-paths/index.ts';
import { digest, editYamlNode, isMapping, parseYaml, type YamlPath } from '../../shared-files/index.ts';
import { libraryContextEndpoint, providerContextRouteKey } from './context-endpoint.ts';
import { type ProviderAccount, providerAccounts, routeNamesProvider } from './provider-accounts.ts';

const OWNER = 'desktop_context_window_owner';
const WINDOW = 'context_length';
/** Used where several accounts share an endpoint, for which the engine's own field would speak for all of them. */
const SCOPED_WINDOW = 'desktop_route_context_length';

/** The engine's settings for one model, and who may own the window in them. */
interface WindowPlace {
  path: YamlPath;
  settings: Record<string, unknown>;
  /** Ties an owner marker to profile, account, endpoint and model: a copied marker proves nothing elsewhere. */
  binding: string;
  owner?: SavedModel;
  scoped: boolean;
}

/** Writes the saved models' context lengths into the provider accounts that serve them, and takes stale ones away. */
export function reconcileProviderContextWindows(
  text: string,
  profile: string | null | undefined,
  affected: ReadonlySet<string>,
  models: readonly SavedModel[],
  selectedId?: string,
): string {
  if (!selectedId && !text.includes(OWNER)) return text;
  const accounts = providerAccounts(parseContextConfig(text));
  const boxKeys = managedProviderKeys(profile);
  const places = [...affected].flatMap((routeKey): WindowPlace[] => {
    const [endpoint, model] = JSON.parse(routeKey) as [string, string];
    const matching = endpoint ? accounts.filter((account) => account.endpoint === endpoint) : [];
    const entries = models.filter((entry) => providerContextRouteKey(entry) === routeKey);
    const scoped = matching.length > 1;
    return matching.flatMap((account) => {
      const known = account.fields.models ?? {};
      const settings = isMapping(known) ? (Object.hasOwn(known, model) ? (known[model] ?? {}) : {}) : undefined;
      if (!isMapping(settings) || isBoxOwned(account, boxKeys)) return [];
      const binding = digest(JSON.stringify([1, profileKey(profile), account.path[0], account.key, endpoint, model]));
      const owner = ownerAmong(entries, account, matching);
      return [{ path: [...account.path, 'models', model], settings, binding, owner, scoped }];
    });
  });
  return places.reduce((edited, place) => reconcileWindow(edited, place, selectedId), text);
}

/** The same for the `model` block, which holds the window of a route that no provider account serves. */
export function reconcileLibraryDefaultWindow(
  text: string,
  profile: string | null | undefined,
  affected: ReadonlySet<string>,
  models: readonly SavedModel[],
  selectedId?: string,
): string {
  if (!selectedId && !text.includes(OWNER)) return text;
  const document = parseContextConfig(text);
  const settings = document.model;
  if (!isMapping(settings) || typeof settings.provider !== 'string' || typeof settings.default !== 'string')
    return text;
  const { provider, default: model } = settings;
  const baseUrl = textOf(settings.base_url);
  const apiMode = textOf(settings.api_mode);
  const route = { provider, model, baseUrl };
  const routeKey = providerContextRouteKey(route);
  if (!affected.has(routeKey)) return text;

  const endpoint = libraryContextEndpoint(route);
  const entries = models.filter((entry) => providerContextRouteKey(entry) === routeKey);
  const [entry] = entries;
  const isServed = endpoint !== '' && providerAccounts(document).some((account) => account.endpoint === endpoint);
  const isProved =
    entry !== undefined &&
    entries.length === 1 &&
    !isServed &&
    modelRouteIdentityMatches(
      { ...entry, baseUrl: libraryContextEndpoint(entry) },
      { provider, model, apiMode, baseUrl: endpoint },
    );
  const binding = digest(
    JSON.stringify([1, profileKey(profile), 'default', provider.toLowerCase(), endpoint, model, apiMode]),
  );
  const place = { path: ['model'], settings, binding, owner: isProved ? entry : undefined, scoped: false };
  return reconcileWindow(text, place, selectedId);
}

/** Touches only what the application wrote itself: a window that was changed by hand loses its marker and stays. */
function reconcileWindow(text: string, place: WindowPlace, selectedId?: string): string {
  const { settings, binding, owner, scoped } = place;
  const scopedBinding = digest(JSON.stringify([binding, SCOPED_WINDOW]));
  const plain = readContextWindowOwner(settings[OWNER], binding);
  const marker = plain ?? readContextWindowOwner(settings[OWNER], scopedBinding);
  const ownedField = plain ? WINDOW : SCOPED_WINDOW;
  const isStillOwned = marker !== undefined && settings[ownedField] === marker.tokens;
  const tokens = owner?.contextLength;
  const isFresh =
    tokens !== undefined &&
    owner?.id === selectedId &&
    ![WINDOW, SCOPED_WINDOW, OWNER].some((field) => Object.hasOwn(settings, field));
  if (!marker && !isFresh) return text;

  const { [OWNER]: _, ...revised } = settings;
  if (isStillOwned) delete revised[ownedField];
  const mayWrite = isFresh || (isStillOwned && owner?.id === marker?.id);
  if (owner && tokens && mayWrite && !(WINDOW in revised) && !(SCOPED_WINDOW in revised)) {
    revised[scoped ? SCOPED_WINDOW : WINDOW] = tokens;
    revised[OWNER] = JSON.stringify([scoped ? scopedBinding : binding, owner.id, tokens]);
  }
  return editYamlNode(text, place.path, revised);
}

/** Who wrote a window and how long it was; nothing for a marker of another place. */
function readContextWindowOwner(marker: unknown, binding: string): { id: string; tokens: number } | undefined {
  if (typeof marker !== 'string') return undefined;
  let parts: unknown;
  try {
    parts = JSON.parse(marker);
  } catch {
    // Changed by hand: then it proves nothing.
    return undefined;
  }
  if (!Array.isArray(parts) || parts.length !== 3 || parts[0] !== binding) return undefined;
  const [, id, tokens] = parts;
  return typeof id === 'string' && id !== '' && Number.isSafeInteger(tokens) && tokens > 0 ? { id, tokens } : undefined;
}

/** The one saved model that can be meant by an account's settings. */
function ownerAmong(
  entries: readonly SavedModel[],
  account: ProviderAccount,
  matching: readonly ProviderAccount[],
): SavedModel | undefined {
  const scoped = matching.length > 1;
  const names = (entry: SavedModel, other: ProviderAccount) => routeNamesProvider(entry.provider, other);
  const candidates = scoped
    ? entries.filter((entry) => names(entry, account) && matching.filter((other) => names(entry, other)).length === 1)
    : entries;
  const [only] = candidates;
  if (!only || candidates.length !== 1 || only.managedEndpoint) return undefined;
  return scoped || names(only, account) || only.provider.trim().toLowerCase() === 'custom' ? only : undefined;
}

export function parseContextConfig(text: string): Record<string, unknown> {
  try {
    const { value } = parseYaml(text);
    return isMapping(value) ? value : {};
  } catch (cause) {
    throw new Error('model-context-config-invalid', { cause });
  }
}

export function isBoxOwned({ key, fields }: ProviderAccount, boxKeys: readonly string[]): boolean {
  return boxKeys.includes(key) || boxKeys.includes(String(fields.name));
}
