import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ArtifactCapabilities } from '../roots/index.ts';
import { INCOMPLETE_BUILD, UNKNOWN_BUILD } from './failure-texts.ts';
import { type InstallerPlatform, installerName } from './release.ts';

export type InstallSource = { kind: 'online' } | { kind: 'offline'; script: string; payload: string };

/** Where the installer comes from. Throws a text for the user when this build can't install anything. */
export function resolveInstallSource(
  capabilities: ArtifactCapabilities,
  resources: string,
  platform: InstallerPlatform,
): InstallSource {
  if (capabilities.distribution === 'online') return { kind: 'online' };
  if (capabilities.distribution !== 'offline') throw new Error(UNKNOWN_BUILD);
  const script = join(resources, installerName(platform));
  const archive = existsSync(join(resources, 'offline-payload.tar'));
  const payload = archive ? resources : join(resources, 'offline-payload');
  const complete =
    capabilities.offlineResourcesReady &&
    existsSync(script) &&
    (archive || existsSync(join(payload, 'payload-manifest.json')));
  if (!complete) throw new Error(INCOMPLETE_BUILD);
  return { kind: 'offline', script, payload };
}
