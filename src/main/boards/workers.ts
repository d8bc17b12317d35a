import { injectManagedRuntimeSnapshot, managedRelayEnv } from '../cloud/index.ts';
import { markRootWork } from '../dashboard/index.ts';
import { addCommandSecrets, engineEnvironment, loadCommandSecrets } from '../engine-files/index.ts';
import { isValidNamedProfileName, profileKey } from '../profile-paths/index.ts';

/**
 * The environment of a command that has these agents ask their models. The relay's token and the keys of a secrets
 * command stand in no file, so they must come with it. All its workers inherit the same, and it holds against their
 * own files: it gets only what each of them would be given anyway.
 */
export async function workerEnvironment(
  assignees: (string | null)[],
  board?: string,
): Promise<{ env: NodeJS.ProcessEnv; profile?: string }> {
  const named = assignees.map((it) => it || profileKey(board));
  const workers = [...new Set(named.filter((it) => it === 'default' || isValidNamedProfileName(it)))];
  const [first] = workers;
  const only = workers.length === 1 ? first : undefined;
  if (only) await loadCommandSecrets(only);

  const env = markRootWork(engineEnvironment(), [profileKey(board)], only ? [only] : []);
  if (first && workers.every((it) => managedRelayEnv(it))) injectManagedRuntimeSnapshot(env, first);
  if (only) addCommandSecrets(env, only);
  return { env, profile: only ?? board };
}
