import { lazy, useContext } from 'react';
import { useStore } from '../../store.ts';
import { type Workspace, WorkspaceContext } from './workspace.ts';

const Memory = lazy(async () => ({ default: (await import('../../memory/index.ts')).Memory }));

export function MemoryPage(props: { profile: string; visible: boolean }) {
  const connection = useStore(useContext(WorkspaceContext) as Workspace, ({ mode, identity }) => `${mode} ${identity}`);
  return <Memory {...props} connection={connection} />;
}
