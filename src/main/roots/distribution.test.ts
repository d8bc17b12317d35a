import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readArtifact } from './distribution.ts';

const online = { quorvelDistribution: { schemaVersion: 1, distribution: 'online' } };
const offline = { quorvelDistribution: { schemaVersion: 1, distribution: 'offline' } };

test.each<[string, unknown, string[], string, boolean]>([
  ['an online build', online, ['install.sh'], 'online', false],
  ['an online build with a payload beside it', online, ['offline-payload/payload-manifest.json'], 'unknown', false],
  ['an offline build', offline, ['offline-payload.tar', 'install.sh'], 'offline', true],
  ['an offline build for another system', offline, ['offline-payload.tar', 'install.ps1'], 'offline', false],
  ['an offline build without payload', offline, ['install.sh'], 'offline', false],
  ['no record', {}, [], 'unknown', false],
  ['no record, but a payload', {}, ['offline-payload.tar'], 'offline', false],
  ['a later record', { quorvelDistribution: { schemaVersion: 2, distribution: 'offline' } }, [], 'unknown', false],
  ['a damaged manifest', undefined, ['offline-payload.tar', 'install.sh'], 'unknown', false],
])('%s', (_, manifest, files, distribution, offlineResourcesReady) => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-build-'));
  try {
    writeFileSync(join(folder, 'package.json'), JSON.stringify(manifest) ?? '{');
    mkdirSync(join(folder, 'offline-payload'));
    for (const file of files) writeFileSync(join(folder, file), '');
    expect(readArtifact({ application: folder, resources: folder }, 'linux')).toEqual({
      distribution,
      offlineResourcesReady,
    });
  } finally {
    rmSync(folder, { recursive: true });
  }
});
