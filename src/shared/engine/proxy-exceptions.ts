/** What systems and people write to say which hosts go without the proxy. */

const LOOPBACK = ['localhost', '127.0.0.1', '::1'];
const RANGE = /^(\d+(?:\.\d+){0,3})(?:(?:\.\*)+|\/(\d+))$/;

/** "192.168.*" and "192.168/16" as their first address and the bits that all in the range share. */
function rangeOf(entry: string): { first: string; bits: number } | undefined {
  const [, start, bits] = RANGE.exec(entry) ?? [];
  if (!start) return undefined;
  const parts = start.split('.');
  return { first: [...parts, '0', '0', '0'].slice(0, 4).join('.'), bits: Number(bits ?? parts.length * 8) };
}

const withoutBrackets = (host: string) => host.replace(/^\[(.*)\]$/, '$1');

/** Entries are hosts, also of all below them, ranges, patterns like "*-test.lan", or the word for names without a dot. */
export function isExcepted(named: string, except: readonly string[]): boolean {
  const host = withoutBrackets(named);
  return LOOPBACK.includes(host) || except.some((entry) => covers(entry.trim().toLowerCase(), host));
}

function covers(entry: string, host: string): boolean {
  const range = rangeOf(entry);
  if (range) {
    const start = (ip: string) =>
      Math.floor(ip.split('.').reduce((sum, part) => sum * 256 + Number(part), 0) / 2 ** (32 - range.bits));
    return /^\d+(\.\d+){3}$/.test(host) && start(host) === start(range.first);
  }
  const pattern = withoutBrackets(entry.replace(/^([^:]+|\[.*\]):\d+$/, '$1')).replace(/^\*?\./, '');
  if (pattern === '<local>') return !/[.:]/.test(host);
  if (pattern.includes('*')) return new RegExp(`^${pattern.split('*').map(RegExp.escape).join('.*')}$`).test(host);
  return pattern !== '' && (host === pattern || host.endsWith(`.${pattern}`));
}

/**
 * The entries as `no_proxy` has them, which each program reads in its own way: ranges with all four numbers, and
 * nothing at which one of them fails altogether, as Python's `httpx` does at an address in brackets.
 */
export function noProxyEntries(except: readonly string[]): string[] {
  return except.flatMap((written) => {
    const entry = withoutBrackets(written.trim()).replace(/^\*\./, '.');
    const range = rangeOf(entry);
    if (range) return `${range.first}/${range.bits}`;
    return !entry || /[^!-~]|\[|:.*\//.test(entry) ? [] : entry;
  });
}
