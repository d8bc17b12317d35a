import { randomUUID } from 'node:crypto';
import { MCP_SCOPE_CHANGED, type McpResult } from '../../shared/engine/mcp.ts';
import { profileKey } from '../profile-paths/index.ts';
import type { McpServers } from './servers.ts';

interface McpScope {
  profile: string;
  servers: McpServers;
  current(): boolean;
}

interface ScopeDeps {
  /** Gives a test that holds while data root and connection stay what they are now. */
  captureContext(): () => boolean;
  /** Nothing while the profile's engine can't be reached. */
  mcpTarget(profile: string): McpServers | undefined;
}

const REFUSED = { success: false, error: MCP_SCOPE_CHANGED };

/** A window changes only the list that it was last shown: never that of a profile or engine that came since. */
export function createMcpScopes({ captureContext, mcpTarget }: ScopeDeps) {
  const scopes = new WeakMap<object, McpScope & { token: string }>();
  const newestListing = new WeakMap<object, string>();
  let profileRevision = 0;

  async function listMcpServers(window: object, asked?: string) {
    const profile = profileKey(asked);
    const [lease, revision, servers] = [captureContext(), profileRevision, mcpTarget(profile)];
    const current = () => lease() && revision === profileRevision && mcpTarget(profile)?.identity === servers?.identity;
    if (!servers || !current()) throw new Error(MCP_SCOPE_CHANGED);
    const token = randomUUID();
    newestListing.set(window, token);
    const rows = await servers.list();
    if (!current()) throw new Error(MCP_SCOPE_CHANGED);
    // An overtaken listing must not take the scope from the one that the page shows.
    if (newestListing.get(window) === token) scopes.set(window, { token, profile, servers, current });
    return { scope: token, servers: rows };
  }

  /** Refused also when the scope ends meanwhile, although the change may have been made. Never rejects. */
  async function scopedMcp(
    window: object,
    profile: string | undefined,
    token: string | undefined,
    change: (scope: McpScope) => Promise<unknown>,
  ): Promise<McpResult> {
    const scope = scopes.get(window);
    if (!scope || scope.token !== token || scope.profile !== (profile || 'default') || !scope.current()) return REFUSED;
    const result = await change(scope).then(
      (outcome) => ({ success: true, ...(outcome as object) }),
      (error: Error) => ({ success: false, error: error.message }),
    );
    return scope.current() ? result : REFUSED;
  }

  return {
    listMcpServers,
    scopedMcp,
    profileSwitched(): void {
      profileRevision += 1;
    },
  };
}

export type McpScopes = ReturnType<typeof createMcpScopes>;
