import { useContext } from 'react';
import { fetched } from '../../fetched.tsx';
import { useStore } from '../../store.ts';
import { type Workspace, WorkspaceContext } from './workspace.ts';

const Providers = fetched(async () => (await import('../../models/index.ts')).Providers);

/** The page of providers and models, which keeps keys under other names for an engine on another machine. */
export function ProvidersPage(props: { profile: string; visible: boolean }) {
  const local = useStore(useContext(WorkspaceContext) as Workspace, ({ mode }) => mode === 'local');
  return <Providers {...props} local={local} />;
}
