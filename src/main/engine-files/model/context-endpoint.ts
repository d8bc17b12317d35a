import type { ModelRoute } from '../../../shared/models/model-route.ts';
import { canonicalProviderBaseUrl } from '../../../shared/models/providers.ts';

export interface ContextRoute extends ModelRoute {
  managedEndpoint?: string;
}

/**
 * The form in which the engine looks endpoints up for context windows. Unlike the route identity it keeps a user name in
 * the address and drops one trailing slash only; text that is no address stays as it is.
 */
export function contextLookupEndpoint(value: unknown): string {
  if (typeof value !== 'string') return '';
  const text = value.trim();
  const parts = /^([a-z][a-z0-9+.-]*):\/\/([^/?#]+)([^?#]*)(\?[^#]*)?/i.exec(text);
  if (!parts || /[\p{Cc}\s]/u.test(text) || !URL.canParse(text)) return text;
  const [, scheme = '', authority = '', path = '', query = ''] = parts;
  const user = authority.slice(0, authority.lastIndexOf('@') + 1);
  const endpoint = `${scheme.toLowerCase()}://${user}${new URL(text).host.toLowerCase()}${path}${query}`;
  return query ? endpoint : endpoint.replace(/\/$/, '');
}

/** Where a saved model is really served. */
export function libraryContextEndpoint({ provider, baseUrl, managedEndpoint }: ContextRoute): string {
  return contextLookupEndpoint(managedEndpoint || baseUrl || canonicalProviderBaseUrl(provider));
}

/** Saved models with the same key share one context window. */
export function providerContextRouteKey(route: ContextRoute): string {
  const endpoint = libraryContextEndpoint(route);
  return JSON.stringify([endpoint, route.model, endpoint ? '' : route.provider.toLowerCase()]);
}
