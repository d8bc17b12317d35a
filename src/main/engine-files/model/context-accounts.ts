import { isApiMode, type ModelApiMode } from '../../../shared/models/model-route.ts';
import { providerNameKey } from '../../../shared/models/provider-keys.ts';
import type { ContextAccountChoice } from '../../../shared/models/saved-model.ts';
import { managedProviderKeys } from '../../box-manifest/index.ts';
import { isMapping } from '../../shared-files/index.ts';
import { type ContextRoute, contextLookupEndpoint, libraryContextEndpoint } from './context-endpoint.ts';
import { isBoxOwned, parseContextConfig } from './context-windows.ts';
import { isEnabled, type ProviderAccount, providerAccounts, routeNamesProvider } from './provider-accounts.ts';

interface ContextAccounts {
  /** Several accounts have the saved model's endpoint, so the user has to say which one is meant. */
  shared: boolean;
  apiMode?: string;
  choices: ContextAccountChoice[];
}

/** The provider accounts of a `config.yaml` that can hold a saved model's context window. */
export function inspectContextAccounts(
  text: string,
  profile: string | null | undefined,
  entry: ContextRoute,
): ContextAccounts {
  const config = parseContextConfig(text);
  const accounts = providerAccounts(config);
  const endpoint = libraryContextEndpoint(entry);
  const matching = accounts.filter((account) => account.endpoint === endpoint);
  const shared = matching.length > 1;
  const apiMode = entry.apiMode || activeApiMode(config.model, entry, endpoint);
  if (!isApiMode(apiMode)) return { shared, choices: [] };
  if (!/^https?:\/\/[^/@\s?#]+(?:\/|$)/.test(endpoint)) return { shared, apiMode, choices: [] };

  const boxKeys = managedProviderKeys(profile);
  const choices = matching
    .filter(
      (account) => !isBoxOwned(account, boxKeys) && canHoldWindow(account, accounts, entry.model, apiMode, endpoint),
    )
    .map((account) => {
      const { name } = account.fields;
      const label = (typeof name === 'string' && name.trim()) || account.key;
      return { slug: providerNameKey(account.key), label };
    });
  return {
    shared,
    apiMode,
    choices: choices.map(({ slug, label }) => {
      const isAmbiguous = choices.some((other) => other.label === label && other.slug !== slug);
      return { provider: `custom:${slug}`, label: isAmbiguous ? `${label} (${slug})` : label, apiMode };
    }),
  };
}

/** The mode of the active route when that is this very model: a saved model without a mode then speaks it too. */
function activeApiMode(active: unknown, entry: ContextRoute, endpoint: string): unknown {
  if (!isMapping(active) || active.provider !== 'custom' || active.default !== entry.model) return undefined;
  const isHere = typeof active.base_url === 'string' && contextLookupEndpoint(active.base_url) === endpoint;
  return isHere ? active.api_mode : undefined;
}

function canHoldWindow(
  account: ProviderAccount,
  accounts: readonly ProviderAccount[],
  model: string,
  apiMode: ModelApiMode,
  endpoint: string,
): boolean {
  const { fields, key, path } = account;
  const slug = providerNameKey(key);
  const models = fields.models ?? {};
  if (!isEnabled(fields.enabled) || !/^[\p{L}\p{N}][\p{L}\p{M}\p{N}._-]*$/u.test(slug)) return false;
  if (accounts.filter((other) => routeNamesProvider(`custom:${slug}`, other)).length !== 1) return false;
  if (!isMapping(models) || !isMapping(models[model] ?? {})) return false;
  if (fields.model !== model && fields.default_model !== model && !Object.hasOwn(models, model)) return false;
  if ((fields.api_mode || fields.transport) !== apiMode) return false;
  return path[0] !== 'providers' || contextLookupEndpoint(fields.api || fields.url || fields.base_url) === endpoint;
}
