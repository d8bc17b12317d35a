/*
 * Declares the requests for a profile's MCP servers and for a registry whose items are told apart
 * by kind. Listing the servers comes first, since its answer holds the `scope` that adding,
 * removing, switching, testing and installing require. Those requests also require the profile,
 * which the listings may leave out.
 */
import type { McpCatalog, McpResult, McpServer, McpServerInput } from '../../shared/engine/mcp.ts';
import type {
  InstalledRegistryNames,
  RegistryCatalog,
  RegistryInstallResult,
  RegistryItem,
  RegistryItemDetail,
  RegistryKind,
  RegistrySelection,
} from '../../shared/engine/registry.ts';
import type { ModelRegistry } from '../../shared/models/model-registry.ts';
import { call } from '../channel.ts';

/** Every change carries the `scope` of the listing that it was meant for. */
export const mcpChannels = {
  'list-mcp-servers': call<[profile?: string], { scope: string; servers: McpServer[] }>(),
  'add-mcp-server': call<[input: McpServerInput, profile: string, scope: string], McpResult>(),
  'remove-mcp-server': call<[name: string, profile: string, scope: string], McpResult>(),
  'set-mcp-server-enabled': call<[name: string, enabled: boolean, profile: string, scope: string], McpResult>(),
  'test-mcp-server': call<[name: string, profile: string, scope: string], McpResult>(),
  'list-mcp-catalog': call<[profile?: string], McpCatalog>(),
  'install-mcp-catalog-entry': call<
    [name: string, env: Record<string, string>, profile: string, scope: string],
    McpResult
  >(),
};

/**
 * Arguments go by position: an install with a scope but no profile has to pass undefined in the
 * profile's place, as in kind, item, undefined, scope.
 */
export const registryChannels = {
  'registry-fetch': call<[force?: boolean], RegistryCatalog>(),
  'registry-fetch-models': call<[force?: boolean], ModelRegistry>(),
  'registry-list-installed': call<[profile?: string], InstalledRegistryNames>(),
  'registry-detail': call<[kind: RegistryKind, item: RegistryItem], RegistryItemDetail>(),
  /** Only an MCP server needs a scope. */
  'registry-install': call<
    [kind: RegistryKind, item: RegistrySelection, profile?: string, scope?: string],
    RegistryInstallResult
  >(),
};
