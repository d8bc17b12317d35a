/** The public registry of extensions. All of it was written by strangers. */

export const REGISTRY_KINDS = ['skills', 'mcps', 'agents', 'workflows'] as const;
export type RegistryKind = (typeof REGISTRY_KINDS)[number];

export interface RegistryItem {
  id: string;
  name: string;
  description: string;
  author?: string;
  category?: string;
  tags?: string[];
  version?: string;
  license?: string;
  platforms?: string[];
  /** Its folder in the registry. */
  path?: string;
  homepage?: string;
}

export type RegistryCatalog = Record<RegistryKind, RegistryItem[]> & { error?: string };

export interface RegistrySpecRow {
  /** In English; the page's catalog has the other languages under it. */
  label: string;
  value?: string;
  mono?: boolean;
  chips?: string[];
}

export interface RegistryItemDetail {
  description?: string;
  rows?: RegistrySpecRow[];
  markdown?: string;
  /** Stands for all that an MCP server's installation would write. */
  digest?: string;
  /** The names of the user's keys that an MCP server would be given. */
  keys?: string[];
}

export interface RegistrySelection {
  id: string;
  /** That of the detail which the user has agreed to. A server that has changed since is refused. */
  digest?: string;
}

export const MCP_ENTRY_CHANGED = 'mcp-entry-changed';

export type InstalledRegistryNames = Record<Exclude<RegistryKind, 'agents'>, string[]>;

export type RegistryInstallResult = { success: boolean; error?: string };
