import { providerAt } from '../../shared/models/providers.ts';

/** A guess at the provider behind an address that may be half typed; null when nothing points to one. */
export function detectProviderFromUrl(typed: string): string | null {
  const url = typed.trim().toLowerCase();
  const host = extractHost(url);
  const vendor = host && providerAt(host, /^(?:https?:\/\/)?[^/]*([^?#]*)/.exec(url)?.[1] ?? '');
  if (vendor) return vendor;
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
