import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ArtifactCapabilities } from '../../roots/index.ts';
import { digest } from '../../shared-files/index.ts';
import { type EngineRelease, type InstallerPlatform, installerName } from '../release.ts';
import { RunFailure } from '../run-failure.ts';

export type InstallSource = { kind: 'online' } | { kind: 'offline'; script: string; payload: string };

/** Where the installer comes from. Fails when this build can't install anything. */
export function resolveInstallSource(
  capabilities: ArtifactCapabilities,
  resources: string,
  platform: InstallerPlatform,
): InstallSource {
  if (capabilities.distribution === 'online') return { kind: 'online' };
  if (capabilities.distribution !== 'offline') throw new RunFailure('unknown-build');
  const script = join(resources, installerName(platform));
  const archive = existsSync(join(resources, 'offline-payload.tar'));
  const payload = archive ? resources : join(resources, 'offline-payload');
  const complete =
    capabilities.offlineResourcesReady &&
    existsSync(script) &&
    (archive || existsSync(join(payload, 'payload-manifest.json')));
  if (!complete) throw new RunFailure('incomplete-build');
  return { kind: 'offline', script, payload };
}

/** An empty or cut script would end well without having done anything. The online command checks its own. */
export async function requireWholeInstaller(source: InstallSource, release: EngineRelease): Promise<void> {
  if (source.kind === 'online') return;
  // A script that may not be read is for the installer's command to report: it knows what to advise.
  const script = await readFile(source.script).catch(() => undefined);
  if (!script || digest(script) === release.installerSha256) return;
  throw new RunFailure('incomplete-build', { reason: 'The installer is not the one that this build was made with.' });
}
