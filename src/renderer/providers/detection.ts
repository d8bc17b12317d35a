import { PROVIDER_BASE_URLS } from '../../shared/models/providers.ts';

const hostOf = (provider: string) => new URL(PROVIDER_BASE_URLS[provider] ?? '').hostname;

/** The whole host must be the vendor's. */
const VENDOR_HOSTS: readonly (readonly [host: string, provider: string])[] = [
  [hostOf('openrouter'), 'openrouter'],
  [hostOf('anthropic'), 'anthropic'],
  [hostOf('openai'), 'openai'],
  [hostOf('aimlapi'), 'custom'],
  ['generativelanguage.googleapis.com', 'google'],
  ['api.x.ai', 'xai'],
];

/** These vendors put a region or a plan before their host. */
const VENDOR_HOST_PARTS: readonly (readonly [part: string, provider: string])[] = [
  [hostOf('xiaomi'), 'xiaomi'],
  [hostOf('dashscope'), 'alibaba'],
  [hostOf('alibaba'), 'alibaba'],
  ...['minimax.io', 'minimax.com', 'minimaxi.io', 'minimaxi.com'].map((name) => [`api.${name}`, 'minimax'] as const),
];

/** A guess at the provider behind an address that may be half typed; null when nothing points to one. */
export function detectProviderFromUrl(typed: string): string | null {
  const url = typed.trim().toLowerCase();
  const host = extractHost(url);
  const vendor = VENDOR_HOSTS.find(([name]) => name === host) ?? VENDOR_HOST_PARTS.find(([part]) => url.includes(part));
  if (vendor) return vendor[1];
  if (/:1234(\/|$)/.test(url)) return 'lmstudio';
  const isOwnServer = /:(11434|1337|8000|8080)(\/|$)/.test(url) || (host !== null && isPrivateOrLoopback(host));
  return isOwnServer ? 'custom' : null;
}

function extractHost(url: string): string | null {
  return /^(\[[^\]/]*\]|[^/:]*)/.exec(url.replace(/^https?:\/\//, ''))?.[0] || null;
}

/** By the text alone, and only for the guess: whether a key may be left out is decided by `isLocalBaseUrl`. */
function isPrivateOrLoopback(host: string): boolean {
  return (
    ['localhost', '127.0.0.1', '[::1]'].includes(host) ||
    /^(10|192\.168|172\.(1[6-9]|2\d|3[01]))\./.test(host) ||
    host.endsWith('.local')
  );
}
