/** The keys of `config.yaml` that say how the engine reaches the network. It reads them when it starts. */
export const NETWORK_KEYS = { forceIpv4: 'network.force_ipv4', httpProxy: 'network.http_proxy' } as const;

const SCHEMES = ['http:', 'https:', 'socks5:', 'socks5h:'];

/** The proxy's address with its scheme; '' for none, and nothing for a text that names no proxy. */
export function proxyAddress(typed: string): string | undefined {
  const text = typed.trim();
  if (!text) return '';
  const address = text.includes('://') ? text : `http://${text}`;
  const url = /[\s\0]/.test(address) ? null : URL.parse(address);
  return url?.hostname && SCHEMES.includes(url.protocol) && url.pathname.length <= 1 ? address : undefined;
}
