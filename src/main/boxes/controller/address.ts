import { isIPv4 } from 'node:net';

/** The IPv4 address in what somebody typed or pasted, such as that of the box's download page. */
export function typedBoxAddress(typed: unknown): string | undefined {
  if (typeof typed !== 'string' || typed.length > 2048) return undefined;
  const text = typed.includes('://') ? typed.trim() : `http://${typed.trim()}`;
  const url = /^http:\/\/[\d.]+(:18500)?(\/|$)/.test(text) ? URL.parse(text) : null;
  return url && isIPv4(url.hostname) && !url.search && !url.hash ? url.hostname : undefined;
}
