import { enginePaths } from '../../profile-paths/index.ts';
import { getArtifactCapabilities } from '../../roots/index.ts';
import { createSkillStore } from '../skills/store.ts';
import { createManagedConfigSession } from './session.ts';

/**
 * Finishes or undoes what a killed run began for a box. It needs no network and never keeps the window shut: a journal
 * that can't be decided stays, and only refuses the box's further changes.
 */
export async function settleBoxJournals(locked: () => boolean, retireRuntimes: () => Promise<boolean>): Promise<void> {
  const root = enginePaths.OSTREL_HOME;
  const place = { identityRoot: root, profileDir: root, skillStore: createSkillStore(root) };
  const artifact = getArtifactCapabilities();
  const session = createManagedConfigSession({ ...place, artifact, locked, retireRuntimes });
  const status = await session.start();
  session.stop();
  if (status !== 'ready' && status !== 'disabled') console.warn('[intranet-start]', JSON.stringify({ status }));
}
