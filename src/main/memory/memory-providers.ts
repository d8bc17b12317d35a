import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { MemoryProviderInfo } from '../../bridge/channels/install.ts';
import { describeMemoryProvider } from '../../shared/engine/memory-providers.ts';
import { getConfigValue } from '../engine-files/index.ts';
import { enginePaths, profileOrActive } from '../profile-paths/index.ts';

/** The memory plugins that the installed engine ships; the profile's own first. */
export async function discoverMemoryProviders(profile?: string): Promise<MemoryProviderInfo[]> {
  const folder = join(enginePaths.OSTREL_REPO, 'plugins', 'memory');
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []); // no engine, no providers
  const active = getActiveMemoryProvider(profile);
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('_'))
    .map(({ name }) => ({
      ...describeMemoryProvider(name),
      installed: existsSync(join(folder, name, '__init__.py')),
      active: name === active,
    }))
    .sort(
      (a, b) =>
        Number(b.active) - Number(a.active) ||
        Number(b.installed) - Number(a.installed) ||
        a.name.localeCompare(b.name),
    );
}

function getActiveMemoryProvider(profile?: string): string {
  try {
    return getConfigValue('memory.provider', profileOrActive(profile)) ?? '';
  } catch {
    return ''; // a file that can't be read names nobody
  }
}
