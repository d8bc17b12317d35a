import { join } from 'node:path';
import { type GivenSettings, type ManagedRuntimeIdentity, readGivenSettings } from '../../cloud/index.ts';
import { profileHome } from '../../profile-paths/index.ts';
import { fileBytes, parseJson } from '../../shared-files/index.ts';
import { type GatewayPidRecord, sameOwnershipPath } from './pid-record.ts';

/** Lies beside `gateway.pid`, and says which run of the application owns that gateway. */
export interface GatewayOwnerSidecar {
  version: 1 | 2;
  ownerInstanceId: string;
  desktopPid: number;
  desktopStartTime: number;
  gatewayPid: number;
  gatewayStartTime: number;
  /** The process that was started for it, which tells nothing else of itself until it is up. */
  startedPid?: number;
  profile: string;
  ostrelHome: string;
  port: number;
  /** Version 2 only. The user's own keys are never stored here. */
  runtimeIdentity?: ManagedRuntimeIdentity;
  /** Absent in records of earlier versions of the application. */
  settings?: GivenSettings;
}

/** One run of the application. */
export interface DesktopOwnershipIdentity {
  instanceId: string;
  pid: number;
  startTime: number;
}

/** Where a profile's gateway is expected. */
export interface GatewayPlace {
  profile: string;
  home: string;
  port: number;
}

/** Stands in a sidecar for a gateway that is about to be started. */
export const NOT_STARTED_YET = { pid: 0, start_time: 0 };

export const SIDECAR_FILE = 'gateway.desktop-owner.json';

export const gatewayOwnerSidecarPath = (profile: string) => join(profileHome(profile), SIDECAR_FILE);

/** The whole text, for a later compare-and-swap, and what it says. Throws when the file is there and can't be read. */
export function readGatewayOwnerSidecar(path: string): { raw?: string; sidecar?: GatewayOwnerSidecar } {
  const raw = fileBytes(path)?.toString();
  return { raw, sidecar: parseGatewayOwnerSidecar(raw) };
}

export function parseGatewayOwnerSidecar(text: string | undefined): GatewayOwnerSidecar | undefined {
  const found = parseJson(text) as GatewayOwnerSidecar | null | undefined;
  if (!found) return undefined;
  const isValid =
    (found.version === 1 || (found.version === 2 && isManagedIdentity(found.runtimeIdentity))) &&
    areTexts(found.ownerInstanceId, found.profile, found.ostrelHome) &&
    [found.desktopPid, found.desktopStartTime, found.gatewayPid, found.gatewayStartTime, found.port].every(
      Number.isSafeInteger,
    );
  return isValid ? { ...found, settings: readGivenSettings(found.settings) } : undefined;
}

function isManagedIdentity(found: ManagedRuntimeIdentity | undefined): boolean {
  return (
    found?.kind === 'quorvel-managed' &&
    areTexts(found.profile, found.endpointDigest, found.accountFingerprint, found.injectedEnvFingerprint) &&
    areTexts(found.capabilitySetId) &&
    Number.isSafeInteger(found.capabilitySetVersion) &&
    Array.isArray(found.slots) &&
    found.slots.every((slot) => slot === 'deepseek' || slot === 'zai')
  );
}

const areTexts = (...values: unknown[]) => values.every((value) => typeof value === 'string');

/** Whether the sidecar was written for exactly this gateway. */
export function sidecarMatchesGateway(
  sidecar: GatewayOwnerSidecar,
  record: GatewayPidRecord,
  { profile, home, port }: GatewayPlace,
): boolean {
  return (
    sidecar.gatewayPid === record.pid &&
    sidecar.gatewayStartTime === record.start_time &&
    sidecar.profile === profile &&
    sidecar.port === port &&
    sameOwnershipPath(sidecar.ostrelHome, home)
  );
}

export function newGatewayOwnerSidecar(
  owner: DesktopOwnershipIdentity,
  record: Pick<GatewayPidRecord, 'pid' | 'start_time'>,
  { profile, home, port }: GatewayPlace,
): GatewayOwnerSidecar {
  return {
    version: 1,
    ownerInstanceId: owner.instanceId,
    desktopPid: owner.pid,
    desktopStartTime: owner.startTime,
    gatewayPid: record.pid,
    gatewayStartTime: record.start_time,
    profile,
    ostrelHome: home,
    port,
  };
}
