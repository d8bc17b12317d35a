import { isSameEndpoint, type ModelRoute } from './model-route.ts';
import { isLocalBaseUrl } from './provider-keys.ts';
import { isProvidersAddress } from './providers.ts';

/**
 * Whether the user has given up the server of this route: no model stands at its address any more. Names don't count, as
 * a model's may be typed; nor does a vendor's own address, which stays the same.
 */
export function isRouteGivenUp(
  { provider, baseUrl }: Pick<ModelRoute, 'provider' | 'baseUrl'>,
  models: readonly Pick<ModelRoute, 'baseUrl'>[],
): boolean {
  const isVendors = isProvidersAddress(provider, baseUrl) && !isLocalBaseUrl(baseUrl);
  if (!baseUrl || isVendors) return false;
  return !models.some((model) => isSameEndpoint(model.baseUrl, baseUrl));
}
