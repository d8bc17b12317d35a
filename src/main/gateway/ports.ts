import { readdirSync } from 'node:fs';
import {
  enginePaths,
  getConfigValue,
  isValidNamedProfileName,
  normalizeProfileName,
  setConfigValue,
} from '../engine-files/index.ts';
import { isMissing } from '../roots/index.ts';

const API_SERVER_PORT_PATH = 'platforms.api_server.extra.port';

const portFrom = (text: string | null | undefined): number | undefined => {
  const port = /^\s*\d+\s*$/.test(text ?? '') ? Number(text) : 0;
  return port >= 1 && port <= 65535 ? port : undefined;
};

const defaultPort = () => portFrom(process.env.OSTREL_DESKTOP_DEFAULT_API_PORT) ?? 8642;
const PORT_RANGE_START = 8643;
const rangeEnd = () =>
  Math.max(PORT_RANGE_START, portFrom(process.env.OSTREL_DESKTOP_PORT_RANGE_END) ?? PORT_RANGE_START + 99);

/**
 * The port of a profile's own API server. A named profile that shares one with another profile moves to a free one,
 * which is written into its configuration.
 */
export function getProfilePort(profile?: string | null): number {
  const name = normalizeProfileName(profile);
  if (!name) return defaultPort();
  const configured = configuredPort(name);
  if (!configured) return allocateFreePort(name);
  if (configured !== defaultPort() && !portsInUse(name).has(configured)) return configured;
  const port = allocateFreePort(name);
  setConfigValue(API_SERVER_PORT_PATH, String(port), name);
  return port;
}

/** The same for those who only read: nothing is chosen and nothing written. */
export function getExistingProfilePort(profile?: string | null): number {
  const name = normalizeProfileName(profile);
  const port = name ? configuredPort(name) : defaultPort();
  if (!port) throw new Error('gateway-port-unavailable');
  return port;
}

/** The first port of the range that no other profile has; the default one when all are taken, and the start then refuses. */
export function allocateFreePort(profile: string): number {
  const taken = portsInUse(profile).add(defaultPort());
  for (let port = PORT_RANGE_START; port <= rangeEnd(); port++) if (!taken.has(port)) return port;
  return defaultPort();
}

const configuredPort = (name: string) => portFrom(getConfigValue(API_SERVER_PORT_PATH, name));

function portsInUse(except: string): Set<number> {
  const others = profileNames().filter((name) => name !== except);
  return new Set(others.map(configuredPort).filter((port) => port !== undefined));
}

function profileNames(): string[] {
  try {
    return readdirSync(enginePaths.PROFILES_DIR).filter(isValidNamedProfileName);
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}
