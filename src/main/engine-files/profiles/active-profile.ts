import { join } from 'node:path';
import { profileRefused } from '../../../shared/engine/profiles.ts';
import {
  enginePaths,
  getActiveProfileNameSync,
  isValidNamedProfileName,
  isValidProfileName,
  PROFILE_NAME_ERROR,
  profileExists,
  whileLeaving,
} from '../../profile-paths/index.ts';
import { safeWriteFile } from '../../shared-files/index.ts';
import { runEngineCommand } from '../program/engine-command.ts';

/** Makes a profile the engine's active one; true only if the engine's record then names it. */
export async function setActiveProfile(name: string): Promise<boolean> {
  if (!isValidProfileName(name)) throw new Error(PROFILE_NAME_ERROR);
  await runEngineCommand(['profile', 'use', name], { timeoutMs: 10_000 });
  const isActive = () => getActiveProfileNameSync() === name;
  // Where the engine can't run the record is written here, but never for a profile that doesn't exist.
  if (!isActive() && profileExists(name)) {
    try {
      safeWriteFile(join(enginePaths.OSTREL_HOME, 'active_profile'), `${name}\n`);
    } catch (error) {
      console.error('[profiles] the active profile can not be recorded', error);
    }
  }
  return isActive();
}

/** A large agent on a slow disk takes minutes, and one that is cut off would be left in pieces. */
const DELETION_MS = 1_800_000;

interface ProfileDeletionParts {
  /**
   * Ends the application's own use of the files: Windows deletes none that is open, and a server that goes on would
   * write them anew. If it answers false, nothing is deleted.
   */
  letGoOfProfile(profile: string): Promise<boolean>;
  countUsageBefore<T>(profile: string, work: () => Promise<T>): Promise<T>;
}

/** Has the engine delete a profile with everything in it, once nothing of the application uses its files. */
export async function deleteProfile(
  name: string,
  { letGoOfProfile, countUsageBefore }: ProfileDeletionParts,
): Promise<{ success: boolean; error?: string }> {
  if (name === 'default') return { success: false, error: 'Cannot delete the default profile' };
  if (!isValidNamedProfileName(name)) return { success: false, error: PROFILE_NAME_ERROR };
  if (!profileExists(name)) return profileRefused('profile-not-found');
  return whileLeaving(name, async () => {
    if (!(await letGoOfProfile(name))) return profileRefused('profile-still-running');
    const { ok, output, error } = await countUsageBefore(name, () =>
      runEngineCommand(['profile', 'delete', name, '--yes'], { timeoutMs: DELETION_MS }),
    );
    return ok ? { success: true } : { success: false, error: output.trim() || error };
  });
}
