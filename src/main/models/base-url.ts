import { QUORVEL_NEWAPI_BASE_URL_DEFAULT } from '../../shared/cloud-service.ts';
import { parseEndpoint } from '../../shared/models/endpoint.ts';
import { isLocalBaseUrl } from '../../shared/models/provider-keys.ts';
import { canonicalProviderBaseUrl, isProvidersAddress, namedAddress } from '../../shared/models/providers.ts';
import { fieldsOf, listOf } from '../../shared/record.ts';
import { strictHttpsEndpoint } from '../cloud/index.ts';

type Fields = Readonly<Record<string, unknown>>;

/**
 * Why a provider's key must not go to this endpoint; null when it may. The text is for logs and errors.
 * `config` is the profile's parsed `config.yaml`, which knows the providers that the user named.
 */
export function validateModelRouteBaseUrl(provider: string, baseUrl: string, config: Fields = {}): string | null {
  const url = baseUrl.trim();
  const name = provider.trim();
  const id = name.toLowerCase();
  if (!url) return null;
  if (!name) return 'base_url requires an explicit provider';
  if (id === 'custom' || (id === 'deepseek' && isExactManagedDeepSeekRoute(url))) return null;
  if (namedAddress(id) && isProvidersAddress(id, url)) return null;

  const canonical = canonicalProviderBaseUrl(id);
  if (canonical) {
    const isOwnServer = isLocalBaseUrl(canonical) && isPrivateOrLoopbackRoute(url);
    if (isOwnServer || secureOrigin(url) === secureOrigin(canonical)) return null;
    return `base_url ${url} is not allowed for provider ${name}`;
  }
  const named = namedCustomBaseUrl(config, name);
  if (!named) return `base_url ${url} cannot be proven safe for provider ${name}`;
  const origin = secureOrigin(url);
  return origin !== null && origin === secureOrigin(named)
    ? null
    : `base_url ${url} is not allowed for named provider ${name}`;
}

/** Scheme, host and port; null for whatever isn't a web address. */
function secureOrigin(text: string): string | null {
  const url = parseEndpoint(text);
  const host = url?.hostname.toLowerCase().replace(/\.$/, '');
  if (!url || !host || !['https:', 'http:'].includes(url.protocol)) return null;
  return `${url.protocol}//${host}${url.port ? `:${url.port}` : ''}`;
}

/** The endpoint of a provider that the user named in `config.yaml`. */
export function namedCustomBaseUrl({ custom_providers: listed, providers }: Fields, provider: string): string | null {
  const named = (rows: unknown): [unknown, Fields][] =>
    listOf(rows)
      .map(fieldsOf)
      .map((row) => [row.name || row.provider, row]);
  const keyed = Array.isArray(providers) ? named(providers) : Object.entries(fieldsOf(providers));
  for (const [name, value] of [...named(listed), ...keyed]) {
    const row = fieldsOf(value);
    const url = [row.base_url, row.baseUrl, row.api_url, row.api, row.url].find(Boolean);
    const isMeant = typeof name === 'string' && providerSlug(name) === providerSlug(provider);
    if (isMeant && typeof url === 'string' && url.trim()) return url.trim();
  }
  return null;
}

function providerSlug(name: string): string {
  return name
    .trim()
    .toLowerCase()
    .replace(/^custom:/, '')
    .replace(/\s+/g, '-');
}

/** Whether the endpoint is this machine or a private network's, whatever its scheme. */
export function isPrivateOrLoopbackRoute(text: string): boolean {
  const host = parseEndpoint(text)?.hostname.toLowerCase().replace(/\.$/, '') ?? '';
  if (host === 'localhost') return true;
  if (host.startsWith('[')) return /^\[(?:::1?\]|f[cd][\da-f]{2}:|fe[89ab][\da-f]:)/.test(host);
  const octets = /^(\d+)\.(\d+)\.\d+\.\d+$/.exec(host);
  const [first, second] = [Number(octets?.[1]), Number(octets?.[2])];
  return (
    [0, 10, 127].includes(first) || (first === 172 && second >= 16 && second <= 31) || (first === 192 && second === 168)
  );
}

/** Whether this is the managed relay that is built in, to the letter. */
function isExactManagedDeepSeekRoute(url: string): boolean {
  return strictHttpsEndpoint(url) === strictHttpsEndpoint(QUORVEL_NEWAPI_BASE_URL_DEFAULT);
}
