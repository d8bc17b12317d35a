import type { McpCatalog, McpResult, McpServer, McpServerInput } from '../../shared/engine/mcp.ts';

type Outcome = Omit<McpResult, 'success' | 'error'>;

/** The MCP servers of one profile, wherever its engine runs. Every operation throws what went wrong. */
export interface McpServers {
  /** Differs as soon as the same calls would reach another profile or engine. */
  identity: string;
  list(): Promise<McpServer[]>;
  add(input: McpServerInput): Promise<void>;
  remove(name: string): Promise<void>;
  setEnabled(name: string, enabled: boolean): Promise<void>;
  test(name: string): Promise<Outcome>;
  catalog(): Promise<McpCatalog>;
  install(name: string, env: Record<string, string>): Promise<Outcome>;
}
