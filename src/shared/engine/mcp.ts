/** The servers whose tools a profile's agent may use. */

import type { toolsEn } from '../i18n/en/tools.ts';

/** What a change of servers rejects with. The page has the words for each code. */
export const mcpRefusal = (code: McpRefusal) => new Error(code);
export type McpRefusal = keyof typeof toolsEn.mcpErrors;

/** The list that a change was meant for is no longer the one in force. */
export const MCP_SCOPE_CHANGED = 'mcp-scope-changed';

export interface McpServerInput {
  name: string;
  type: 'http' | 'stdio';
  url?: string;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  /** The value of the header `Authorization`; empty for none. */
  auth?: string;
}

/** A server as the page sees it: with the names of its variables and headers, never their values. */
export interface McpServer {
  name: string;
  transport: 'http' | 'stdio' | 'unknown';
  /** Its address, or its command line. */
  detail: string;
  envNames: string[];
  headerNames: string[];
  enabled: boolean;
  boxReadOnly?: boolean;
}

export interface McpTool {
  name: string;
  description: string;
}

export interface McpCatalogEntry {
  name: string;
  description: string;
  source: string;
  transport: 'stdio' | 'http' | 'unknown';
  authType: string;
  requiredEnv: { name: string; prompt: string; required: boolean }[];
  needsInstall: boolean;
  installed: boolean;
  enabled: boolean;
}

export interface McpCatalog {
  entries: McpCatalogEntry[];
  diagnostics: string[];
  error?: string;
}

export interface McpResult {
  success: boolean;
  /** A code that begins with "mcp-", or the words of the engine or of a file. */
  error?: string;
  tools?: McpTool[];
  /** The installation goes on by itself. */
  background?: boolean;
  action?: string;
}

/** Names also stand on command lines, where they must never read as an option. */
export const isMcpName = (name: unknown): name is string =>
  typeof name === 'string' && /^[A-Za-z0-9][\w.-]{0,127}$/.test(name);

export type McpInputField = 'name' | 'url' | 'auth' | 'command' | 'env';

/** The first field that can't be used as it is. */
export function faultyMcpField({
  name,
  type,
  url = '',
  auth = '',
  command = '',
  env = {},
}: McpServerInput): McpInputField | undefined {
  if (!isMcpName(name)) return 'name';
  if (type === 'http') {
    if (!/^https?:$/.test(URL.parse(url)?.protocol ?? '')) return 'url';
    return /[^\x20-\x7e]/.test(auth) ? 'auth' : undefined;
  }
  if (type !== 'stdio' || command.trim() === '' || /[\r\n]/.test(command)) return 'command';
  return Object.keys(env).every((variable) => /^[A-Za-z_]\w*$/.test(variable)) ? undefined : 'env';
}
