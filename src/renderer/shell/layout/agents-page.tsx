import { useContext } from 'react';
import { Agents } from '../../agents/index.ts';
import { useStore } from '../../store.ts';
import { type Workspace, WorkspaceContext } from './workspace.ts';

/** The page of the profiles, on the window's own list and tabs. */
export function AgentsPage() {
  const workspace = useContext(WorkspaceContext) as Workspace;
  const { activeProfile, profiles, mode } = useStore(workspace);
  return (
    <Agents
      activeProfile={activeProfile}
      profiles={profiles}
      reload={workspace.reloadProfiles}
      switchProfile={workspace.switchProfile}
      switchStartsGateway={mode !== 'ssh'}
    />
  );
}
