/*
 * Loads the memory page's code on demand and gives it the current connection as one string, mode
 * and identity joined.
 */
import { useContext } from 'react';
import { fetched } from '../../fetched.tsx';
import { useStore } from '../../store.ts';
import { type Workspace, WorkspaceContext } from './workspace.ts';

const Memory = fetched(async () => (await import('../../memory/index.ts')).Memory);

export function MemoryPage(props: { profile: string; visible: boolean }) {
  // Passed after the spread, so it wins over a connection among the props.
  const connection = useStore(useContext(WorkspaceContext) as Workspace, ({ mode, identity }) => `${mode} ${identity}`);
  return <Memory {...props} connection={connection} />;
}
