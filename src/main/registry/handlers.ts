/*
 * Answers the page's registry requests. One source, one reading and one installer are built
 * together, so the installer looks items up through the same reading that serves the page. An
 * installation of a server runs inside `scopedMcp`, which supplies the check whether its scope
 * still holds; the other kinds use a captured context for that.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { registryChannels } from '../../bridge/channels/mcp.ts';
import type { Served } from '../../bridge/index.ts';
import { MCP_SCOPE_CHANGED } from '../../shared/engine/mcp.ts';
import type { InstalledRegistryNames } from '../../shared/engine/registry.ts';
import { isRemoteMode } from '../engine-state/index.ts';
import { listLocalMcpServers, type McpScopes } from '../mcp/index.ts';
import { profileHome, profileKey } from '../profile-paths/index.ts';
import { listInstalledSkills } from '../skills/index.ts';
import { createRegistryInstaller } from './install.ts';
import { createRegistryReading } from './reading.ts';
import { createRegistrySource, registryAddresses } from './source.ts';

interface RegistryDeps {
  packaged: boolean;
  scopes: McpScopes;
  captureContext(): () => boolean;
}

async function listInstalledRegistry(profile?: string): Promise<InstalledRegistryNames> {
  // What can't be read counts as not installed: an installation never writes over anything.
  const orNone = (read: () => Promise<string[]>) => read().catch(() => []);
  // The three lists are read side by side, and each fails alone: without a `workflows` folder
  // `readdir` rejects, yet skills and servers are still listed. A workflow loses one known ending,
  // so `review.json` counts as `review`, while a folder keeps its name.
  const [skills, mcps, workflows] = await Promise.all([
    orNone(async () => (await listInstalledSkills(profile)).map(({ name }) => name)),
    orNone(async () => listLocalMcpServers(profileKey(profile)).map(({ name }) => name)),
    orNone(async () =>
      (await readdir(join(profileHome(profile), 'workflows'))).map((name) => name.replace(/\.(m?js|ts|json)$/, '')),
    ),
  ]);
  return { skills, mcps, workflows };
}

export function createRegistryHandlers({
  packaged,
  scopes,
  captureContext,
}: RegistryDeps): Served<typeof registryChannels> {
  const source = createRegistrySource(registryAddresses(packaged));
  const reading = createRegistryReading(source);
  const installRegistryItem = createRegistryInstaller(source, reading);
  return {
    everywhere: {
      'registry-fetch': reading.fetchRegistry,
      'registry-fetch-models': reading.fetchModelRegistry,
      'registry-detail': reading.fetchRegistryDetail,
      'registry-list-installed': listInstalledRegistry,
      'registry-install': {
        fromPage({ window }, kind, item, profile, scope) {
          // The context is captured now, before any download, so that the installer can later tell
          // whether it changed meanwhile.
          if (kind !== 'mcps') return installRegistryItem(kind, item, profile, captureContext());
          // Refused before anything is fetched; the other kinds don't pass this check.
          if (isRemoteMode()) return { success: false, error: MCP_SCOPE_CHANGED };
          return scopes.scopedMcp(window, profile, scope, ({ current }) =>
            installRegistryItem(kind, item, profile, current),
          );
        },
      },
    },
  };
}
