const EXTERNAL_PROTOCOLS = ['https:', 'http:', 'mailto:'];
const LOCAL_WEBVIEW_HOSTS = ['localhost', '127.0.0.1', '::1', '[::1]'];

function parseUrl(raw: unknown): URL | null {
  return typeof raw === 'string' ? URL.parse(raw) : null;
}

/** Whether the system may open this address. */
export function isAllowedExternalUrl(raw: unknown): boolean {
  return EXTERNAL_PROTOCOLS.includes(parseUrl(raw)?.protocol ?? '');
}

/** Whether a web view may show this address: servers on this machine, and the rest of the web only where asked for. */
export function isAllowedWebviewUrl(raw: unknown, allowHttps = false): boolean {
  if (typeof raw === 'string' && raw.startsWith('about:blank')) return true;
  const refused = refusal(parseUrl(raw), allowHttps);
  if (refused) console.warn(`[SECURITY] Blocked ${refused}: ${raw}`);
  return !refused;
}

function refusal(url: URL | null, allowHttps: boolean): string | null {
  if (!url) return 'webview URL (could not parse)';
  switch (url.protocol) {
    case 'http:': {
      // Below 1024 sit the system's own servers, which no preview has business with.
      const allowed = LOCAL_WEBVIEW_HOSTS.includes(url.hostname) && Number(url.port) >= 1024;
      return allowed ? null : 'local/remote HTTP webview URL';
    }
    case 'https:':
      return allowHttps ? null : 'HTTPS webview URL (not allowed for this webview)';
    default:
      return 'webview URL (unsupported protocol)';
  }
}
