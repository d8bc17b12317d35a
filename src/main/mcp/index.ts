/**
 * A profile's MCP servers: in `config.yaml` here, behind the engine's routes elsewhere.
 *
 * - They change only under the scope of the list that the window was shown.
 */
export type { McpConnection } from './entries.ts';
export { createMcp } from './handlers.ts';
export { addLocalMcpServer, listLocalMcpServers } from './local.ts';
export type { McpScopes } from './scopes.ts';
