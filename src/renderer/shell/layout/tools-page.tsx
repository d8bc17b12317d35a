/*
 * Ties the tools page and the MCP pane to the workspace, with both contents loaded by dynamic
 * import from one module.
 */
import { useContext } from 'react';
import { fetched } from '../../fetched.tsx';
import type { ExtensionPaneProps } from './scenario-tabs.ts';
import { type Workspace, WorkspaceContext } from './workspace.ts';

const Tools = fetched(async () => (await import('../../tools/index.ts')).Tools);
const McpManagement = fetched(async () => (await import('../../tools/index.ts')).McpManagement);

export function ToolsPage(props: { profile: string; visible: boolean }) {
  // Needs a provider above it: without one the context is null and this throws.
  const { openExtension } = useContext(WorkspaceContext) as Workspace;
  return <Tools {...props} onBrowseMcps={() => openExtension('mcps')} onBrowseSkills={() => openExtension('plaza')} />;
}

export function McpPane({ profile, profileLabel, mode }: ExtensionPaneProps) {
  // Until the connection is read `mode` is undefined, which leaves the catalog off.
  return <McpManagement profile={profile} profileLabel={profileLabel} catalogAllowed={mode === 'local'} />;
}
