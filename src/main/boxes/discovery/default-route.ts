/*
 * Narrows the host-by-host sweep to one network interface by way of the system's default route.
 * The route tool of the platform is run first, and its text goes to selectInterface, which reads
 * it through the same table and keeps the route with the lowest metric. No output, a tie between
 * interfaces or addresses in several /24s leave the sweep set empty. The full list of interfaces
 * is handed back either way, since broadcasts don't depend on the choice.
 */
import { execFile } from 'node:child_process';
import { win32 } from 'node:path';
import { promisify } from 'node:util';
import { type Interfaces, prefixOf, usableAddresses } from './networks.ts';

const ROUTE_TIMEOUT_MS = 1000;

export interface InterfaceSelection {
  status: 'ready' | 'unavailable';
  interfaces: Interfaces;
  /** The one interface whose /24 may be swept host by host; none when it isn't certain which that is. */
  unicastInterfaces: Interfaces;
}

/** `via` is an interface's name, and on Windows its address. */
type Route = { via: string | undefined; metric: number };

const TOOLS: Partial<Record<NodeJS.Platform, { command(): [string, string[]]; routes(output: string): Route[] }>> = {
  win32: {
    command: () => [win32.join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'route.exe'), ['print', '-4']],
    // Skips the gateway, which may be a word such as On-link, and captures the interface's address
    // and the metric. With the m flag, $ also matches before \r, so CRLF output needs no trimming.
    routes: (output) =>
      [...output.matchAll(/^ *0\.0\.0\.0 +0\.0\.0\.0 +\S+ +(\d+(?:\.\d+){3}) +(\d+) *$/gm)].map(([, via, metric]) => ({
        via,
        metric: Number(metric),
      })),
  },
  darwin: {
    command: () => ['/sbin/route', ['-n', 'get', 'default']],
    routes: (output) => [...output.matchAll(/^\s*interface:\s*(\S+)/gm)].map(([, via]) => ({ via, metric: 0 })),
  },
  linux: {
    command: () => ['ip', ['-4', 'route', 'show', 'default']],
    // A line without dev keeps its place with an undefined via, which makes selectInterface refuse
    // the whole answer. A missing metric counts as 0 and so beats a stated 100.
    routes: (output) =>
      (output.match(/^default\b.*/gm) ?? []).map((line) => ({
        via: /\sdev\s+(\S+)/.exec(line)?.[1],
        metric: Number(/\smetric\s+(\S+)/.exec(line)?.[1] ?? 0),
      })),
  },
};

/** Asks the system for its default route. Never fails: without an answer there is broadcast only. */
export async function readDiscoveryInterfaces(
  interfaces: Interfaces,
  signal?: AbortSignal,
): Promise<InterfaceSelection> {
  const command = TOOLS[process.platform]?.command();
  const env = { ...process.env, LC_ALL: 'C' };
  const limits = { timeout: ROUTE_TIMEOUT_MS, maxBuffer: 128 * 1024, windowsHide: true, env, signal };
  // A tool that is missing, slow or cancelled names no route.
  const answer = command && (await promisify(execFile)(...command, limits).catch(() => undefined));
  return selectInterface(process.platform, answer?.stdout ?? '', interfaces);
}

export function selectInterface(platform: NodeJS.Platform, output: string, interfaces: Interfaces): InterfaceSelection {
  const unavailable = { status: 'unavailable', interfaces, unicastInterfaces: {} } as const;
  const routes = TOOLS[platform]?.routes(output) ?? [];
  if (routes.some(({ via, metric }) => !via || !Number.isSafeInteger(metric))) return unavailable;
  // Without routes this is Infinity and the set below stays empty, which ends as unavailable too.
  const lowest = Math.min(...routes.map(({ metric }) => metric));
  const best = new Set(routes.filter(({ metric }) => metric === lowest).map(({ via }) => via));
  if (best.size !== 1) return unavailable;

  const [chosen, ...others] = Object.entries(interfaces).flatMap(([name, all]) => {
    const addresses = usableAddresses({ all }).filter(({ address }) => best.has(platform === 'win32' ? address : name));
    return addresses.length > 0 ? { name, addresses } : [];
  });
  if (!chosen || others.length > 0) return unavailable;
  if (new Set(chosen.addresses.map(({ address }) => prefixOf(address))).size !== 1) return unavailable;
  return { status: 'ready', interfaces, unicastInterfaces: { [chosen.name]: chosen.addresses } };
}
