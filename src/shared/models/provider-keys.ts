import { SETTINGS_SECTIONS } from '../engine/credentials.ts';
import { describeMemoryProvider, KNOWN_MEMORY_PROVIDERS } from '../engine/memory-providers.ts';
import { parseEndpoint } from './endpoint.ts';
import { MODEL_PROVIDER_CATALOG } from './provider-catalog.ts';
import { PROVIDER_ENV_KEYS, URL_KEY_MAP } from './providers.ts';

/** The key of every endpoint that no other rule names. */
export const CUSTOM_API_KEY_ENV = 'CUSTOM_API_KEY';

/** The keys that the managed service fills too; a user's own key for one of them has a place of its own. */
const MANAGED_CREDENTIAL_SLOTS = ['DEEPSEEK_API_KEY', 'GLM_API_KEY', 'ZAI_API_KEY', 'Z_AI_API_KEY'];
const PERSONAL_PREFIX = 'QUORVEL_BYOK_';

const MODEL_KEYS = new Set([
  ...MODEL_PROVIDER_CATALOG.map(({ envKey }) => envKey),
  ...MANAGED_CREDENTIAL_SLOTS,
  CUSTOM_API_KEY_ENV,
]);
/** Whether a model provider's key has this name. */
export const isModelKey = (name: string): boolean => MODEL_KEYS.has(name.toUpperCase());

/** The keys of vendors that are known, whose own domains lead to them: whoever has a similar one must not get them. */
const VENDOR_KEYS = new Set([
  ...MODEL_KEYS,
  ...SETTINGS_SECTIONS.flatMap(({ items }) => items.map(({ key }) => key)),
  ...KNOWN_MEMORY_PROVIDERS.flatMap((name) => describeMemoryProvider(name).envVars),
]);

/** Whether a key that was stored as `name` is plainly the one for `expected`: under another name of the same maker. */
export function isMistakenName(name: string, expected: string): boolean {
  if (VENDOR_KEYS.has(name) || name.startsWith(PERSONAL_PREFIX)) return false;
  const maker = name
    .replace(/_(?:API_KEY|TOKEN)$/, '')
    .toLowerCase()
    .replaceAll('_', '-');
  return MODEL_PROVIDER_CATALOG.some(
    ({ id, envKey }) => id === maker && envKey === expected.replace(PERSONAL_PREFIX, ''),
  );
}

/** The `.env` key of the provider that serves the URL's host. */
export function expectedEnvKeyForUrl(url: string): string {
  const host = hostOf(url);
  const row = URL_KEY_MAP.find(([domain]) => host === domain || host?.endsWith(`.${domain}`));
  return row?.[1] ?? CUSTOM_API_KEY_ENV;
}

/**
 * Whether a vendor's own servers answer there, so that its key may go to them. Without a provider: whether any known
 * vendor's do.
 */
export function isVendorsServer(url: string, provider?: string): boolean {
  const key = expectedEnvKeyForUrl(url);
  if (!/^https:/i.test(url.trim()) || key === CUSTOM_API_KEY_ENV) return false;
  return provider === undefined || PROVIDER_ENV_KEYS[provider.toLowerCase()] === key;
}

/** A key made from the host's label, and never a known vendor's; nothing for addresses, local names and single labels. */
export function hostDerivedEnvKeyForUrl(url: string): string | undefined {
  const host = hostOf(url);
  if (!host || host === 'localhost' || host.includes(':')) return undefined;
  const labels = host.split('.').filter(Boolean);
  if (/\d/.test(labels.at(-1) ?? '')) return undefined;
  while (labels[0] === 'api' || labels[0] === 'www') labels.shift();
  const vendor = labels
    .at(-2)
    ?.replace(/[^\p{L}\p{N}]/gu, '_')
    .toUpperCase();
  const key = `${vendor}_API_KEY`;
  return vendor && /^\p{L}/u.test(vendor) && !VENDOR_KEYS.has(key) ? key : undefined;
}

/** Two names mean the same provider when these are equal. */
export function providerNameKey(name: string): string {
  return name
    .trim()
    .toLowerCase()
    .replace(/\s/g, '-')
    .replace(/^custom:/, '');
}

/** The key of a provider that only its name tells apart. Letters that a key can't hold are written as their number. */
export function customProviderEnvKey(name: string): string {
  const label = providerNameKey(name)
    .toUpperCase()
    .replace(/[^A-Z0-9]/gu, (letter) => {
      const code = letter.codePointAt(0) ?? 0;
      return code < 128 ? '_' : `U${code.toString(16).toUpperCase()}`;
    });
  return `CUSTOM_PROVIDER_${label}_KEY`;
}

/** Whether a variable was made for the key of one server, and no other gets it. */
export const isOneServersKey = (name: unknown): boolean => /^CUSTOM_PROVIDER_\w+_KEY$/.test(String(name));

/** Where the engine's user keeps the key of a server that no provider is bound to. Several servers can share it. */
export function envKeyForCustomProvider(name: string, url: string): string {
  const expected = expectedEnvKeyForUrl(url);
  if (expected !== CUSTOM_API_KEY_ENV) return expected;
  return hostDerivedEnvKeyForUrl(url) ?? (name.trim() ? customProviderEnvKey(name) : CUSTOM_API_KEY_ENV);
}

/** Where the user's own credential for a key is kept. */
export function personalCredentialSlot(key: string): string {
  return MANAGED_CREDENTIAL_SLOTS.includes(key) ? PERSONAL_PREFIX + key : key;
}

/** Whether the server is none of a known vendor's, so that only its provider's name tells whose key it gets. */
export const isOwnServer = (url: string): boolean => expectedEnvKeyForUrl(url) === CUSTOM_API_KEY_ENV;

/** Where the key of a provider is kept that the user binds to an address. */
export function personalEnvKeyForUrl(name: string, url: string): string {
  if (!isOwnServer(url)) return personalCredentialSlot(expectedEnvKeyForUrl(url));
  return name.trim() ? customProviderEnvKey(name) : CUSTOM_API_KEY_ENV;
}

/** Whether the endpoint is on this machine or in a private network. The whole host counts: 10.evil.example isn't local. */
export function isLocalBaseUrl(url: string): boolean {
  if (!/^https?:/i.test(url)) return false;
  const host = hostOf(url) ?? '';
  return (
    ['localhost', '127.0.0.1', '0.0.0.0', '[::1]', '[::]'].includes(host) ||
    /^(?:10|192\.168|172\.(?:1[6-9]|2\d|3[01]))(?:\.\d+){2,3}$/.test(host)
  );
}

function hostOf(url: string): string | undefined {
  return parseEndpoint(url)?.hostname.toLowerCase().replace(/\.$/, '');
}
