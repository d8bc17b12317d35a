import { isIPv4 } from 'node:net';

export const PRODUCT = 'quorvel-box';
export const PROTOCOL_VERSION = '1';
export const BOX_HTTP_PORT = 18500;
export const BOX_UDP_PORT = 18501;

/** What Quorvel declares to boxes; skills and updates are measured against it. */
export const BOX_CLIENT_VERSION = '0.9.7';

export const MAX_ARCHIVE_BYTES = 50 * 1024 * 1024;

/** An archive may unpack to this many times its size. */
export const MAX_EXPANSION = 20;

export const boxOrigin = (address: string) => `http://${address}:${BOX_HTTP_PORT}`;

/** The IPv4 address in what somebody typed; nothing for a name, another port or a path. */
export function parseBoxAddress(input: string): string | undefined {
  const address = /^(?:http:\/\/)?([\d.]+)(?::18500)?\/?$/.exec(input.trim())?.[1];
  return address && isIPv4(address) ? address : undefined;
}

/** The IPv4 address of a box's origin; nothing for any other place. */
export function addressOfOrigin(origin: string): string | undefined {
  const url = URL.parse(origin);
  const isBox = url && url.origin === boxOrigin(url.hostname) && !url.username && !url.password;
  return isBox && isIPv4(url.hostname) ? url.hostname : undefined;
}

/** Whether a version lies before `minimum`. Only their three numbers count. */
export function older(version: string, minimum: string): boolean {
  const [own, wanted] = [numbersOf(version), numbersOf(minimum)];
  const differing = own.findIndex((number, place) => number !== wanted[place]);
  return (own[differing] ?? 0) < (wanted[differing] ?? 0);
}

function numbersOf(version: string): number[] {
  const numbers = /^(\d+)\.(\d+)\.(\d+)(?:[-+].*)?$/.exec(version);
  if (!numbers) throw new Error('client-version-invalid');
  return numbers.slice(1).map(Number);
}
