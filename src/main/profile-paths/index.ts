/**
 * Where a profile and the engine have their files. Reads and writes none but the name of the active profile.
 *
 * - A new file of ours in a data root is called `desktop-…`, or an import brings in another computer's.
 */

export { enginePaths } from './engine-paths.ts';
export {
  activeStateDbPath,
  assertProfileExists,
  existingProfile,
  getActiveProfileNameSync,
  isValidNamedProfileName,
  isValidProfileName,
  normalizeProfileName,
  PROFILE_NAME_ERROR,
  profileExists,
  profileHome,
  profileKey,
  profileOrActive,
  profilePaths,
  whileLeaving,
} from './profile-home.ts';
