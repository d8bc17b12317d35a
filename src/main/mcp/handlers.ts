import type { mcpChannels } from '../../bridge/channels/mcp.ts';
import type { Served } from '../../bridge/index.ts';
import { faultyMcpField, mcpRefusal } from '../../shared/engine/mcp.ts';
import { enginePlace } from '../engine-state/index.ts';
import { profileKey } from '../profile-paths/index.ts';
import { httpTarget, sshHost } from '../remote/index.ts';
import { localMcpServers } from './local.ts';
import { remoteMcpServers } from './remote.ts';
import { createMcpScopes } from './scopes.ts';
import type { McpServers } from './servers.ts';

function mcpTarget(profile: string): McpServers | undefined {
  const place = enginePlace();
  if (place === 'local') return localMcpServers(profile);
  // An engine takes this word for whichever profile it runs itself.
  if (profile === 'current') return undefined;
  if (place === 'http') {
    const engine = httpTarget(profile);
    return remoteMcpServers(engine, () => engine);
  }
  const { line, gateways } = sshHost();
  return remoteMcpServers({ ...line.login, profile }, () => gateways.target(profile));
}

/** The MCP servers of profiles. The place is part of each scope, so the same handlers answer everywhere. */
export function createMcp(captureContext: () => () => boolean) {
  const scopes = createMcpScopes({ captureContext, mcpTarget });
  const { scopedMcp } = scopes;
  const handlers: Served<typeof mcpChannels> = {
    everywhere: {
      'list-mcp-servers': { fromPage: ({ window }, profile) => scopes.listMcpServers(window, profile) },
      'add-mcp-server': {
        fromPage: ({ window }, input, profile, scope) =>
          scopedMcp(window, profile, scope, async ({ servers }) => {
            const faulty = faultyMcpField(input);
            if (faulty) throw mcpRefusal(`mcp-invalid-${faulty}`);
            await servers.add(input);
          }),
      },
      'remove-mcp-server': {
        fromPage: ({ window }, name, profile, scope) =>
          scopedMcp(window, profile, scope, ({ servers }) => servers.remove(name)),
      },
      'set-mcp-server-enabled': {
        fromPage: ({ window }, name, enabled, profile, scope) =>
          scopedMcp(window, profile, scope, ({ servers }) => servers.setEnabled(name, enabled === true)),
      },
      'test-mcp-server': {
        fromPage: ({ window }, name, profile, scope) =>
          scopedMcp(window, profile, scope, ({ servers }) => servers.test(name)),
      },
      'install-mcp-catalog-entry': {
        fromPage: ({ window }, name, env, profile, scope) =>
          scopedMcp(window, profile, scope, ({ servers }) => servers.install(name, env)),
      },
      async 'list-mcp-catalog'(profile) {
        try {
          const servers = mcpTarget(profileKey(profile));
          if (!servers) throw mcpRefusal('mcp-catalog-unavailable');
          return await servers.catalog();
        } catch (error) {
          return { entries: [], diagnostics: [], error: (error as Error).message || 'mcp-catalog-unavailable' };
        }
      },
    },
  };
  return { handlers, scopes };
}
