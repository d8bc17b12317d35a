import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { getConfigValue, setConfigValue } from '../engine-files/index.ts';
import { pidIsAlive } from '../processes/index.ts';
import { enginePaths, isValidNamedProfileName, profileHome, profileKey } from '../profile-paths/index.ts';
import { isMissing } from '../roots/index.ts';
import { fileBytes, safeWriteFile } from '../shared-files/index.ts';
import {
  type GatewayOwnerSidecar,
  gatewayOwnerSidecarPath,
  NOT_STARTED_YET,
  readGatewayOwnerSidecar,
} from './records/owner-sidecar.ts';
import { sameOwnershipPath } from './records/pid-record.ts';

const API_SERVER_PORT_PATH = 'platforms.api_server.extra.port';

const portFrom = (text: string | null | undefined): number | undefined => {
  const port = /^\s*\d+\s*$/.test(text ?? '') ? Number(text) : 0;
  return port >= 1 && port <= 65535 ? port : undefined;
};

const defaultPort = () => portFrom(process.env.OSTREL_DESKTOP_DEFAULT_API_PORT) ?? 8642;
/** The named profiles follow the default one, so that one setting moves all of them. */
const rangeStart = () => defaultPort() + 1;
const rangeEnd = () =>
  Math.min(65535, Math.max(rangeStart(), portFrom(process.env.OSTREL_DESKTOP_PORT_RANGE_END) ?? rangeStart() + 99));

/** By the profile's home. A port stays with its profile for the whole run, whether it is written down or not. */
const handedOut = new Map<string, number>();

/** The port of a profile's own API server: where its gateway runs, else where the next one will if nobody is in the way. */
export function getProfilePort(profile?: string | null): number {
  const key = profileKey(profile);
  const last = key === 'default' ? (handedOut.get(profileHome(key)) ?? writtenPort(key)) : undefined;
  return runningPort(key) ?? last ?? wantedPort(key);
}

/** The same for those who only read: nothing is chosen and nothing written. */
export function getExistingProfilePort(profile?: string | null): number {
  const key = profileKey(profile);
  const port = runningPort(key) ?? writtenPort(key) ?? (key === 'default' ? defaultPort() : undefined);
  if (!port) throw new Error('gateway-port-unavailable');
  return port;
}

/** A named profile that shares its port with another one moves to a free one, which is written into its configuration. */
function wantedPort(profile: string): number {
  if (profile === 'default') return defaultPort();
  const home = profileHome(profile);
  const configured = configuredPort(profile);
  const wanted = configured ?? handedOut.get(home) ?? notedPort(profile);
  if (wanted && wanted === handedOut.get(home)) return wanted;

  const isFree = wanted && wanted !== defaultPort() && !portsInUse(profile).has(wanted);
  const port = isFree ? wanted : allocateFreePort(profile);
  if (port === defaultPort()) return port;
  if (configured && port !== configured) setConfigValue(API_SERVER_PORT_PATH, String(port), profile);
  handedOut.set(home, port);
  return port;
}

/** The first port of the range that no other profile has; the default one when all are taken, and the start then refuses. */
function allocateFreePort(profile: string): number {
  const taken = portsInUse(profile);
  for (let port = rangeStart(); port <= rangeEnd(); port++) if (!taken.has(port)) return port;
  return defaultPort();
}

/**
 * Where a gateway may be started, the best first. Each port is the profile's while its turn lasts, so that two starts at
 * once don't choose the same.
 */
export function* portsForStart(profile: string): Generator<number, void, undefined> {
  const home = profileHome(profile);
  const range = Array.from({ length: rangeEnd() - rangeStart() + 1 }, (_, index) => rangeStart() + index);
  for (const port of new Set([promisedPort(profile) ?? wantedPort(profile), wantedPort(profile), ...range])) {
    if (port === defaultPort() ? profile !== 'default' : portsInUse(profile).has(port)) continue;
    handedOut.set(home, port);
    yield port;
  }
}

/**
 * Before a gateway starts: the engine reads its port from the configuration first. Should the application be killed
 * before the gateway has an owner, the next run finds it by this.
 */
export function writePort(profile: string, port: number): void {
  const written = writtenPort(profile) ?? (profile === 'default' ? defaultPort() : undefined);
  if (written === port) return;
  if (configuredPort(profile)) setConfigValue(API_SERVER_PORT_PATH, String(port), profile);
  else safeWriteFile(portNote(profile), `${port}\n`);
}

const portNote = (profile: string) => join(profileHome(profile), 'gateway.desktop-port');
const notedPort = (profile: string) => portFrom(fileBytes(portNote(profile))?.toString());
const configuredPort = (profile: string) => portFrom(getConfigValue(API_SERVER_PORT_PATH, profile));
const writtenPort = (profile: string) => configuredPort(profile) ?? notedPort(profile);

function ownSidecar(profile: string): GatewayOwnerSidecar | undefined {
  const { sidecar } = readGatewayOwnerSidecar(gatewayOwnerSidecarPath(profile));
  return sidecar && sameOwnershipPath(sidecar.ostrelHome, profileHome(profile)) ? sidecar : undefined;
}

/** A gateway stays where it was started, whatever the configuration has come to say. */
function runningPort(profile: string): number | undefined {
  const sidecar = ownSidecar(profile);
  return sidecar && sidecar.gatewayPid > 0 && pidIsAlive(sidecar.gatewayPid) ? portFrom(`${sidecar.port}`) : undefined;
}

/** A run that was killed may have left a gateway there that is still on its way up. */
function promisedPort(profile: string): number | undefined {
  const sidecar = ownSidecar(profile);
  return sidecar?.gatewayPid === NOT_STARTED_YET.pid ? portFrom(`${sidecar.port}`) : undefined;
}

function portsInUse(except: string): Set<number> {
  const others = ['default', ...profileNames()].filter((name) => name !== except);
  return new Set(others.flatMap(portsOf).filter((port) => port !== undefined));
}

function portsOf(profile: string): (number | undefined)[] {
  const given = handedOut.get(profileHome(profile));
  try {
    return [given, writtenPort(profile), runningPort(profile)];
  } catch {
    return [given]; // one profile that can't be read must not keep the others from starting
  }
}

function profileNames(): string[] {
  try {
    return readdirSync(enginePaths.PROFILES_DIR).filter(isValidNamedProfileName);
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}
