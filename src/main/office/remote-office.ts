import { isIPv6 } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { sshHost } from '../remote/index.ts';
import { probeHttp } from './probes.ts';

const TUNNEL_MS = 1500;

/**
 * The address under which the SSH host's office answers at `path`, or null. The tunnel comes first: an office listens
 * on its loopback unless told otherwise, and the page may frame no other plain HTTP.
 */
export async function findRemoteOffice(port: number, path = '/'): Promise<string | null> {
  const { line } = sshHost();
  const { host } = line.login;
  // This is asked every few seconds, so it never logs in: a refused key would get the user locked out.
  const forwarded = line.isUp() ? line.forward(port).catch(() => undefined) : undefined;
  const tunnel = forwarded && (await Promise.race([forwarded, wait(TUNNEL_MS, undefined, { ref: false })]));
  for (const address of [tunnel, `http://${isIPv6(host) ? `[${host}]` : host}:${port}`])
    if (address && (await probeHttp(address + path))) return address;
  return null;
}
