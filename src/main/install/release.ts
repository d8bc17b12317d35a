import { readFileSync } from 'node:fs';
import { join } from 'node:path';

const DEFAULT_REF = 'v0.9.7-r2';
/** Its installer lies at the mirrors' root; every later release has a folder of its own. */
const LEGACY_UNVERSIONED_INSTALLER_REF = 'v0.5.4';

/** No installer is larger; a mirror that sends more isn't listened to any longer. */
export const MOST_INSTALLER_BYTES = 64 << 20;

export type InstallerPlatform = 'windows' | 'unix';

/** Which engine this build installs, and where the online distribution gets its installer. */
export interface EngineRelease {
  ref: string;
  /** Base addresses, in the order in which they are tried. */
  mirrors: string[];
  /** What the installer of this release must look like. */
  installerSha256: string;
}

/** The build's settings. Without them the build knows no mirrors. */
export function readEngineRelease(resources: string, platform: InstallerPlatform): EngineRelease {
  let stored: Record<string, unknown> = {};
  try {
    stored = JSON.parse(readFileSync(join(resources, 'engine-release.json'), 'utf8'));
  } catch {
    // Such a build can't install, but still knows which engine it was made for.
  }
  const digests = (stored.installerSha256 ?? {}) as Record<string, unknown>;
  const digest = digests[installerName(platform)];
  const installerSha256 = typeof digest === 'string' && /^[0-9a-f]{64}$/.test(digest) ? digest : '';
  const mirrors = Array.isArray(stored.mirrors) ? stored.mirrors.filter((address) => typeof address === 'string') : [];
  return {
    ref: typeof stored.ref === 'string' && stored.ref ? stored.ref : DEFAULT_REF,
    mirrors: installerSha256 ? mirrors : [], // what nobody vouches for isn't even fetched
    installerSha256,
  };
}

export const installerName = (platform: InstallerPlatform) => (platform === 'windows' ? 'install.ps1' : 'install.sh');

/** Where each mirror has the release's installer. */
export function installerAddresses({ mirrors, ref }: EngineRelease, platform: InstallerPlatform): string[] {
  const object = ostrelAgentInstallerObject(platform, ref);
  return mirrors.map((mirror) => `${mirror.replace(/\/+$/, '')}/${object}`);
}

/** The installer's place below a mirror's address. */
function ostrelAgentInstallerObject(platform: InstallerPlatform, ref: string): string {
  const name = installerName(platform);
  return ref === LEGACY_UNVERSIONED_INSTALLER_REF ? name : `releases/${ref}/${name}`;
}
