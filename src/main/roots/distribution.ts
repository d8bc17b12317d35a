import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../shared/record.ts';

export interface ArtifactCapabilities {
  /** "unknown" enables neither the cloud nor the offline installation. */
  distribution: 'online' | 'offline' | 'unknown';
  offlineResourcesReady: boolean;
}

interface ArtifactFolders {
  /** Holds the application's package.json with its distribution record. */
  application: string;
  /** Holds what ships beside the application. */
  resources: string;
}

let folders: ArtifactFolders | null = null;

/** Called by the launch, before anybody asks. Until then the build counts as unknown. */
export function locateArtifact(found: ArtifactFolders): void {
  folders = found;
}

/** The folder of what ships beside the application; undefined before the launch has named it. */
export const shippedResources = () => folders?.resources;

/** Which build this is, read afresh on each call. */
export function getArtifactCapabilities(): ArtifactCapabilities {
  return folders ? readArtifact(folders, process.platform) : { distribution: 'unknown', offlineResourcesReady: false };
}

export function readArtifact(
  { application, resources }: ArtifactFolders,
  platform: NodeJS.Platform,
): ArtifactCapabilities {
  const payload = ['offline-payload.tar', 'offline-payload/payload-manifest.json'].some((name) =>
    existsSync(join(resources, name)),
  );
  const installer = existsSync(join(resources, platform === 'win32' ? 'install.ps1' : 'install.sh'));
  const distribution = decideDistribution(distributionRecord(application), payload);
  return { distribution, offlineResourcesReady: distribution === 'offline' && payload && installer };
}

/** The record as it stands; undefined when the manifest has none, null when the manifest is of no use. */
function distributionRecord(application: string): unknown {
  try {
    const manifest = JSON.parse(readFileSync(join(application, 'package.json'), 'utf8'));
    return isRecord(manifest) ? manifest.quorvelDistribution : null;
  } catch {
    // A build that can't say what it is counts as unknown.
    return null;
  }
}

function decideDistribution(record: unknown, payload: boolean): ArtifactCapabilities['distribution'] {
  if (record === undefined) return payload ? 'offline' : 'unknown';
  if (!isRecord(record) || record.schemaVersion !== 1) return 'unknown';
  if (record.distribution === 'offline') return 'offline';
  return record.distribution === 'online' && !payload ? 'online' : 'unknown';
}
