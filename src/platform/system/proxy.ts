/*
 * Finds the proxy for an address, first in the environment and, only if nothing is named there, in
 * the desktop's settings. For the desktop, the platform picks a reader, which pairs a command with
 * the parser of its output; the parser runs once for each scheme. All sources end in the same
 * shape, a route with its exceptions, and proxyFor checks the host against these.
 */
import { isExcepted } from '../../shared/engine/proxy-exceptions.ts';
import type { DesktopProxies } from '../types.ts';
import { readSetting } from './setting.ts';

type Scheme = 'http' | 'https';

/** A proxy setting as the systems keep it: one proxy for a scheme, and hosts that go without. */
interface ProxySetting {
  /** "PROXY host:port" and the like, '' for none. */
  route: string;
  except: string[];
}

/** "DIRECT", "PROXY host:port" and the like for that address. */
export async function proxyFor(address: string): Promise<string> {
  const { protocol, hostname } = new URL(address);
  // WebSockets go with their web counterpart: wss as https, ws as http.
  const scheme = protocol === 'https:' || protocol === 'wss:' ? 'https' : 'http';
  const named = fromEnvironment(scheme, process.env);
  const desktop = named ? undefined : await desktopProxies();
  // A variable that names an unusable proxy still wins: its route is '', so the answer is DIRECT
  // and the desktop isn't asked.
  const { route, except } = named ?? { route: desktop?.[scheme], except: desktop?.except ?? [] };
  return route && !isExcepted(hostname, except) ? route : 'DIRECT';
}

export function fromEnvironment(scheme: Scheme, env: Record<string, string | undefined>): ProxySetting | null {
  // Lower case goes first; an empty variable there lets the upper-case one count.
  const value = (name: string) => env[name] || env[name.toUpperCase()];
  const proxy = value(`${scheme}_proxy`) ?? value('all_proxy');
  if (!proxy) return null;
  return { route: routeThrough(proxy), except: (value('no_proxy') ?? '').split(',') };
}

const KINDS: Record<string, [kind: string, port: string]> = {
  'http:': ['PROXY', '80'],
  'https:': ['HTTPS', '443'],
};

/** Any of the settings may name the proxy's own scheme, too. */
function routeThrough(proxy: string): string {
  // Without a scheme in front, "proxy.lan:3128" would be parsed as an address with the scheme
  // "proxy.lan:".
  const url = URL.parse(proxy.includes('://') ? proxy : `http://${proxy}`);
  if (!url?.hostname) return ''; // nothing that could be connected to
  const [kind, port] = KINDS[url.protocol] ?? ['SOCKS', '1080'];
  return `${kind} ${url.hostname}:${url.port || port}`;
}

/** Proxy scripts count as no proxy: nothing here can run them. */
export async function desktopProxies(platform = process.platform): Promise<DesktopProxies | undefined> {
  const { ask, read } = READERS[platform] ?? GNOME_READER;
  const text = await readSetting(...ask);
  if (!text) return undefined;
  const [http, https] = [read(text, 'http'), read(text, 'https')];
  // The parsers read the exceptions independently of the scheme, so either result has the full
  // list.
  return { http: http?.route ?? '', https: https?.route ?? '', except: (http ?? https)?.except ?? [] };
}

const GNOME = 'org.gnome.system.proxy';
const WINDOWS = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Internet Settings`;

interface Reader {
  ask: [program: string, ...args: string[]];
  read(text: string, scheme: Scheme): ProxySetting | null;
}

const GNOME_READER: Reader = { ask: ['gsettings', 'list-recursively', GNOME], read: readGsettings };
const READERS: Partial<Record<NodeJS.Platform, Reader>> = {
  darwin: { ask: ['scutil', '--proxy'], read: readScutil },
  win32: { ask: ['reg', 'query', WINDOWS], read: readRegistry },
};

export function readGsettings(text: string, scheme: Scheme): ProxySetting | null {
  const value = (key: string) => new RegExp(`^${key.replaceAll('.', '\\.')} (.*)$`, 'm').exec(text)?.[1] ?? '';
  const host = value(`${GNOME}.${scheme} host`).replaceAll("'", '');
  // gsettings prints strings with their quotation marks, so these belong to the comparison.
  if (value(`${GNOME} mode`) !== "'manual'" || !host) return null;
  const except = [...value(`${GNOME} ignore-hosts`).matchAll(/'([^']*)'/g)].map(([, entry]) => entry as string);
  return { route: routeThrough(`${host}:${value(`${GNOME}.${scheme} port`)}`), except };
}

export function readScutil(text: string, scheme: Scheme): ProxySetting | null {
  const name = scheme.toUpperCase();
  const value = (key: string) => new RegExp(`\\b${key} : (.*)`).exec(text)?.[1] ?? '';
  if (value(`${name}Enable`) !== '1') return null;
  // Array items are printed as "0 : *.local", so a line that starts with a number is an exception.
  const except = [...text.matchAll(/^\s+\d+ : (.*)$/gm)].map(([, entry]) => entry as string);
  // macOS has a switch for names without a dot; Windows writes the same as this entry.
  if (value('ExcludeSimpleHostnames') === '1') except.push('<local>');
  return { route: routeThrough(`${value(`${name}Proxy`)}:${value(`${name}Port`)}`), except };
}

export function readRegistry(text: string, scheme: Scheme): ProxySetting | null {
  const value = (key: string) => new RegExp(`\\b${key}\\s+REG_\\w+\\s+(.*?)\\s*$`, 'm').exec(text)?.[1] ?? '';
  if (value('ProxyEnable') !== '0x1') return null;
  const server = value('ProxyServer');
  const own = new RegExp(`(?:^|;)${scheme}=([^;]*)`).exec(server)?.[1];
  // A list such as "http=a.lan:1" gives https no proxy, while a text without "=" holds for both
  // schemes.
  const proxy = own ?? (server.includes('=') ? '' : server);
  return { route: proxy && routeThrough(proxy), except: value('ProxyOverride').split(';') };
}
