const LOOPBACK = ['127.0.0.1', 'localhost', '::1', '[::1]'];
const NAMES = ['http_proxy', 'https_proxy', 'all_proxy'] as const;

/** What the desktop's own settings say: proxies by scheme ('' for none), and hosts that go without. */
interface SystemProxy {
  http: string;
  https: string;
  direct: string[];
}

export const NO_SYSTEM_PROXY: SystemProxy = { http: '', https: '', direct: [] };

/** What these settings say of proxies, in the spelling that is asked first. */
export function proxiesIn(settings: Readonly<Record<string, string | undefined>>): Record<string, string> {
  return Object.fromEntries(
    [...NAMES, 'no_proxy'].flatMap((name) => {
      const value = settings[name] || settings[name.toUpperCase()];
      return value ? [[name, value]] : [];
    }),
  );
}

/**
 * The proxy variables for a process, in both spellings; none where there is no proxy. The profile's own comes first,
 * then what `env` holds (with its passwords), then the desktop's. This machine's servers are always reached directly:
 * a proxy would read their tokens, and couldn't answer them.
 */
export function proxyVariables(own: string, env: NodeJS.ProcessEnv, system: SystemProxy): Record<string, string> {
  const inherited = (name: string) => env[name] || env[name.toUpperCase()] || '';
  const [http = '', https = '', all = ''] = NAMES.map((name) => own || inherited(name));
  const chosen = http || https || all ? { http: http || all, https: https || all, direct: [] } : system;
  if (!chosen.http && !chosen.https) return {};

  const excepted = inherited('no_proxy').split(',');
  // "*" alone means every host, and no longer does so in a list.
  if (!own && excepted.includes('*')) return {};
  const direct = [...LOOPBACK, ...excepted, ...chosen.direct].map((host) => host.trim());
  const variables = {
    http_proxy: chosen.http,
    https_proxy: chosen.https,
    all_proxy: all,
    no_proxy: [...new Set(direct)].filter((host) => host && host !== '*').join(),
  };
  return Object.fromEntries(
    Object.entries(variables).flatMap(([name, value]) =>
      value ? [name, name.toUpperCase()].map((spelling) => [spelling, value]) : [],
    ),
  );
}

const SCHEMES: Record<string, string> = { PROXY: 'http', HTTPS: 'https', SOCKS: 'socks5' };

/** "PROXY host:port" as an address; '' for "DIRECT". */
export function addressOfRoute(route: string): string {
  const [kind = '', host] = route.split(' ');
  return SCHEMES[kind] && host ? `${SCHEMES[kind]}://${host}` : '';
}
