import type { PersonalProvider } from '../../../shared/models/model-change.ts';
import { isSameEndpoint } from '../../../shared/models/model-route.ts';
import { canonicalProviderBaseUrl, providerChoice } from '../../../shared/models/providers.ts';
import type { SavedModel } from '../../../shared/models/saved-model.ts';
import { isCompatibleProvider, ownKeyAddress } from '../addresses.ts';
import type { CredentialValues } from '../keys/credential-saves.ts';
import {
  type ActiveRoute,
  ledByAddress,
  providerToBind,
  type RouteDraft,
  showsAddress,
  staysAtServer,
} from './draft.ts';

interface RouteEdit {
  draft: RouteDraft;
  active: ActiveRoute;
  library: readonly SavedModel[];
  env: CredentialValues;
  /** The key of the draft's field, if the user has changed it. */
  typedKey?: string;
  /** The server in force can't be used until it has a key, or is bound without one. */
  isRefused?: boolean;
}

export interface RoutePlan {
  /** Its provider gives way to the one that the binding answers. */
  route: RouteDraft;
  binding?: PersonalProvider;
  addsRow: boolean;
  /** It is the route in force. */
  unchanged?: boolean;
}

/** What "Done" has to do for an edit. */
export function planRoute({ draft: typed, active, library, env, typedKey, isRefused }: RouteEdit): RoutePlan {
  const draft = ledByAddress(typed, active);
  const [model, baseUrl] = [draft.model.trim(), draft.baseUrl.trim()];
  const vendorAddress = ownKeyAddress(draft.provider, env);
  if (staysAtServer(typed, active)) {
    const isUnbound = providerChoice(active.provider) === draft.provider;
    const hasUnreadKey = isUnbound && vendorAddress && isSameEndpoint(vendorAddress, baseUrl);
    const hasNewKey = showsAddress(typed) && typedKey !== undefined;
    if (active.managed || !(hasUnreadKey || hasNewKey || isRefused)) return onSameServer(model, active, library);
  }
  const provider = isCompatibleProvider(draft.provider) ? 'custom' : draft.provider;
  const plan: RoutePlan = { route: { provider, model, baseUrl }, addsRow: true };
  if (showsAddress(draft) && baseUrl) {
    const server = { provider: providerToBind(draft, active), baseUrl, key: typedKey, formerUrl: active.baseUrl };
    return { ...plan, binding: { ...server, model } };
  }
  return vendorAddress ? { ...plan, binding: { provider, model, baseUrl: vendorAddress } } : plan;
}

/** Provider and key stay as they are. A managed route is known by its saved model, so it goes by that one's address. */
function onSameServer(model: string, active: ActiveRoute, library: readonly SavedModel[]): RoutePlan {
  const { provider } = active;
  const servedAt = (row: SavedModel) => row.baseUrl || row.managedEndpoint || canonicalProviderBaseUrl(provider);
  const row = library.find(
    (it) => it.provider === provider && it.model === model && isSameEndpoint(servedAt(it), active.baseUrl),
  );
  return {
    route: { provider, model, baseUrl: row?.baseUrl ?? active.baseUrl },
    addsRow: !row && !active.managed,
    unchanged: model === active.model,
  };
}
