import { readSetting } from './setting.ts';

/** A proxy setting as the systems keep it: one proxy for a scheme, and hosts that go without. */
interface ProxySetting {
  /** "PROXY host:port" and the like, '' for none. */
  route: string;
  except: string[];
}

/** "DIRECT", "PROXY host:port" and the like for that address. Proxy scripts count as "DIRECT": nothing here can run them. */
export async function proxyFor(address: string): Promise<string> {
  const { protocol, hostname } = new URL(address);
  const scheme = protocol === 'https:' || protocol === 'wss:' ? 'https' : 'http';
  const setting = fromEnvironment(scheme, process.env) ?? (await fromSystem(scheme, process.platform));
  return setting?.route && !isExcepted(hostname, setting.except) ? setting.route : 'DIRECT';
}

export function fromEnvironment(
  scheme: 'http' | 'https',
  env: Record<string, string | undefined>,
): ProxySetting | null {
  const value = (name: string) => env[name] || env[name.toUpperCase()];
  const proxy = value(`${scheme}_proxy`) ?? value('all_proxy');
  if (!proxy) return null;
  return { route: routeThrough(proxy), except: (value('no_proxy') ?? '').split(',') };
}

const KINDS: Record<string, [kind: string, port: string]> = {
  'http:': ['PROXY', '80'],
  'https:': ['HTTPS', '443'],
};

function routeThrough(proxy: string): string {
  const url = URL.parse(proxy.includes('://') ? proxy : `http://${proxy}`);
  if (!url?.hostname) return ''; // nothing that could be connected to
  const [kind, port] = KINDS[url.protocol] ?? ['SOCKS', '1080'];
  return `${kind} ${url.hostname}:${url.port || port}`;
}

/** Entries are hosts, also of all below them, patterns like "192.168.*", or the word for names without a dot. */
export function isExcepted(host: string, except: string[]): boolean {
  if (host === 'localhost' || host === '127.0.0.1' || host === '[::1]') return true;
  return except.some((entry) => {
    const pattern = entry
      .trim()
      .toLowerCase()
      .replace(/:\d+$/, '')
      .replace(/^\*?\./, '');
    if (pattern === '<local>') return !host.includes('.');
    if (pattern.includes('*')) return new RegExp(`^${pattern.split('*').map(RegExp.escape).join('.*')}$`).test(host);
    return pattern !== '' && (host === pattern || host.endsWith(`.${pattern}`));
  });
}

async function fromSystem(scheme: 'http' | 'https', platform: NodeJS.Platform): Promise<ProxySetting | null> {
  if (platform === 'darwin') return readScutil(await readSetting('scutil', '--proxy'), scheme);
  if (platform !== 'win32') return readGsettings(await readSetting('gsettings', 'list-recursively', GNOME), scheme);
  const key = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Internet Settings`;
  return readRegistry(await readSetting('reg', 'query', key), scheme);
}

const GNOME = 'org.gnome.system.proxy';

export function readGsettings(text: string, scheme: 'http' | 'https'): ProxySetting | null {
  const value = (key: string) => new RegExp(`^${key.replaceAll('.', '\\.')} (.*)$`, 'm').exec(text)?.[1] ?? '';
  const host = value(`${GNOME}.${scheme} host`).replaceAll("'", '');
  if (value(`${GNOME} mode`) !== "'manual'" || !host) return null;
  const except = [...value(`${GNOME} ignore-hosts`).matchAll(/'([^']*)'/g)].map(([, entry]) => entry as string);
  return { route: `PROXY ${host}:${value(`${GNOME}.${scheme} port`)}`, except };
}

export function readScutil(text: string, scheme: 'http' | 'https'): ProxySetting | null {
  const name = scheme.toUpperCase();
  const value = (key: string) => new RegExp(`\\b${key} : (.*)`).exec(text)?.[1] ?? '';
  if (value(`${name}Enable`) !== '1') return null;
  const except = [...text.matchAll(/^\s+\d+ : (.*)$/gm)].map(([, entry]) => entry as string);
  return { route: `PROXY ${value(`${name}Proxy`)}:${value(`${name}Port`)}`, except };
}

export function readRegistry(text: string, scheme: 'http' | 'https'): ProxySetting | null {
  const value = (key: string) => new RegExp(`\\b${key}\\s+REG_\\w+\\s+(.*?)\\s*$`, 'm').exec(text)?.[1] ?? '';
  if (value('ProxyEnable') !== '0x1') return null;
  const server = value('ProxyServer');
  const own = new RegExp(`(?:^|;)${scheme}=([^;]*)`).exec(server)?.[1];
  const proxy = own ?? (server.includes('=') ? '' : server);
  return { route: proxy && `PROXY ${proxy}`, except: value('ProxyOverride').split(';') };
}
