import type { DesktopProxies } from '../../../platform/types.ts';
import { isExcepted, noProxyEntries } from '../../../shared/engine/proxy-exceptions.ts';

const LOOPBACK = ['127.0.0.1', 'localhost', '::1'];
const NAMES = ['http_proxy', 'https_proxy', 'all_proxy'] as const;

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
 * a proxy would read their tokens, and couldn't answer them. Programs understand few patterns, and not the same ones, so
 * those of the known `hosts` that are excepted stand there by name.
 */
export function proxyVariables(
  own: string,
  env: NodeJS.ProcessEnv,
  desktop: DesktopProxies,
  hosts: readonly string[] = [],
): Record<string, string> {
  const inherited = (name: string) => env[name] || env[name.toUpperCase()] || '';
  const [http = '', https = '', all = ''] = NAMES.map((name) => own || inherited(name));
  const chosen =
    http || https || all
      ? { http: http || all, https: https || all, except: [] }
      : { http: addressOfRoute(desktop.http), https: addressOfRoute(desktop.https), except: desktop.except };
  if (!chosen.http && !chosen.https) return {};

  const written = [...inherited('no_proxy').split(','), ...chosen.except].map((entry) => entry.trim());
  // "*" alone means every host, and no longer does so in a list.
  if (!own && written.includes('*')) return {};
  const except = written.filter((entry) => entry !== '*');
  const direct = [...LOOPBACK, ...except, ...hosts.filter((host) => isExcepted(host, except))];
  const variables = {
    http_proxy: chosen.http,
    https_proxy: chosen.https,
    all_proxy: all,
    no_proxy: [...new Set(noProxyEntries(direct))].join(),
  };
  return Object.fromEntries(
    Object.entries(variables).flatMap(([name, value]) =>
      value ? [name, name.toUpperCase()].map((spelling) => [spelling, value]) : [],
    ),
  );
}

const SCHEMES: Record<string, string> = { PROXY: 'http', HTTPS: 'https', SOCKS: 'socks5' };

/** "PROXY host:port" as an address; '' for "DIRECT". */
function addressOfRoute(route: string): string {
  const [kind = '', host] = route.split(' ');
  return SCHEMES[kind] && host ? `${SCHEMES[kind]}://${host}` : '';
}

const ADDRESS = /\b(?:https?|wss?):\/\/(?:[^\s/"'@]*@)?(\[[\da-f:.]+\]|[^\s"'<>{}()[\],:;/?#\\]+)/gi;

/** The hosts of all addresses in a text, as programs will ask for them. */
export function hostsIn(text: string): string[] {
  const hosts = [...text.matchAll(ADDRESS)].flatMap(([, host]) => URL.parse(`http://${host}`)?.hostname ?? []);
  return [...new Set(hosts)];
}
