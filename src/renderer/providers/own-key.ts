import { ownKeyAddress } from './addresses.ts';
import type { RouteDraft } from './route/draft.ts';

/** The route as it has to be saved: bound, if only then the engine finds the user's own key for its vendor. */
export async function withOwnKey(route: RouteDraft, profile: string): Promise<RouteDraft> {
  const api = window.ostrelAPI;
  const baseUrl = route.model.trim() && ownKeyAddress(route.provider, await api.getEnv(profile));
  const provider = baseUrl && (await api.bindPersonalProvider({ ...route, baseUrl }, profile));
  return provider && baseUrl ? { provider, model: route.model, baseUrl } : route;
}
