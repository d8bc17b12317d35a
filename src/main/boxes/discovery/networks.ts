import { isIPv4 } from 'node:net';

interface InterfaceAddress {
  family: string;
  address: string;
  netmask: string;
  internal: boolean;
}

/** By name, as the system lists them. */
export type Interfaces = Partial<Record<string, InterfaceAddress[]>>;

export const SEND_INTERVAL_MS = 10;
export const BROADCAST_TIMES_MS = [0, 400, 800];
export const FALLBACK_MS = 2000;
const RESPONSE_WINDOW_MS = 500;

export function usableAddresses(interfaces: Interfaces): InterfaceAddress[] {
  return Object.values(interfaces)
    .flatMap((addresses) => addresses ?? [])
    .filter(({ family, internal, address }) => family === 'IPv4' && !internal && isIPv4(address));
}

/** The first three octets. */
export const prefixOf = (address: string) => address.slice(0, address.lastIndexOf('.'));

const numberOf = (address: string) => address.split('.').reduce((sum, octet) => sum * 256 + Number(octet), 0);

export const compareAddresses = (one: string, other: string) => numberOf(one) - numberOf(other);

/** Nothing for a network without one: a /31, a /32, or a mask with holes. */
export function directedBroadcast({ address, netmask }: InterfaceAddress): string | undefined {
  if (!isIPv4(address) || !isIPv4(netmask) || netmask === '0.0.0.0') return undefined;
  const hostBits = ~numberOf(netmask) >>> 0;
  if (hostBits <= 1 || (hostBits & (hostBits + 1)) !== 0) return undefined;
  const broadcast = numberOf(address) | hostBits;
  return [24, 16, 8, 0].map((shift) => (broadcast >>> shift) & 255).join('.');
}

export function isInOwnNetwork(address: string, interfaces: Interfaces): boolean {
  return usableAddresses(interfaces).some(
    (own) => isIPv4(own.netmask) && ((numberOf(address) ^ numberOf(own.address)) & numberOf(own.netmask)) === 0,
  );
}

/** Whom to ask one by one where broadcasts don't get through: every host of those /24s but this machine. */
export function sweptHosts(interfaces: Interfaces, unicastInterfaces: Interfaces): string[] {
  const own = new Set(usableAddresses(interfaces).map(({ address }) => address));
  const prefixes = new Set(usableAddresses(unicastInterfaces).map(({ address }) => prefixOf(address)));
  return [...prefixes]
    .flatMap((prefix) => Array.from({ length: 254 }, (_, index) => `${prefix}.${index + 1}`))
    .filter((host) => !own.has(host));
}

/** How long it takes to send every datagram and to hear the answer to the last. */
export function udpDiscoveryBudgetMs(interfaces: Interfaces, unicastInterfaces: Interfaces): number {
  const broadcasts = 2 * usableAddresses(interfaces).filter(directedBroadcast).length;
  const hosts = sweptHosts(interfaces, unicastInterfaces).length;
  if (broadcasts === 0 && hosts === 0) return 0;
  const broadcastsEnd = BROADCAST_TIMES_MS.reduce((end, at) => Math.max(end, at) + SEND_INTERVAL_MS * broadcasts, 0);
  return Math.max(FALLBACK_MS, broadcastsEnd) + SEND_INTERVAL_MS * hosts + RESPONSE_WINDOW_MS;
}
