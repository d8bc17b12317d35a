import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { textWhenFree } from '../../platform/files/index.ts';
import { PROFILE_NAME } from '../../shared/engine/profiles.ts';
import { enginePaths } from './engine-paths.ts';

export const PROFILE_NAME_ERROR =
  'A profile name consists of up to 64 lower-case letters, digits, "_" and "-", and begins with a letter or digit.';

export function isValidNamedProfileName(name: unknown): name is string {
  return typeof name === 'string' && name !== 'default' && PROFILE_NAME.test(name);
}

export function isValidProfileName(name: unknown): name is string {
  return name === 'default' || isValidNamedProfileName(name);
}

/** Nothing for the default profile, which has no name; throws for a name that no profile can have. */
export function normalizeProfileName(name?: string | null): string | undefined {
  if (name === undefined || name === null || name === '' || name === 'default') return undefined;
  if (isValidNamedProfileName(name)) return name;
  throw new Error(PROFILE_NAME_ERROR);
}

/** The name under which a profile's records are kept: "default" included. */
export function profileKey(profile?: string | null): string {
  return normalizeProfileName(profile) ?? 'default';
}

export function profileHome(profile?: string | null): string {
  const name = normalizeProfileName(profile);
  return name ? join(enginePaths.PROFILES_DIR, name) : enginePaths.OSTREL_HOME;
}

/** The homes of profiles that are being deleted. */
const leaving = new Set<string>();

/** The default profile always exists; a named one while its folder does and nobody is deleting it. */
export function profileExists(profile?: string | null): boolean {
  const home = profileHome(profile);
  return !normalizeProfileName(profile) || (!leaving.has(home) && existsSync(home));
}

/** The profile counts as gone while `work` runs, so that nothing is started for it behind the back of its deletion. */
export async function whileLeaving<T>(profile: string, work: () => Promise<T>): Promise<T> {
  const home = profileHome(profile);
  leaving.add(home);
  try {
    return await work();
  } finally {
    leaving.delete(home);
  }
}

export function assertProfileExists(profile?: string | null): void {
  if (!profileExists(profile)) throw new Error('profile-not-found');
}

interface ProfilePaths {
  home: string;
  configFile: string;
  envFile: string;
  authFile: string;
  stateDb: string;
}

export function profilePaths(profile?: string | null): ProfilePaths {
  const home = profileHome(profile);
  return {
    home,
    configFile: join(home, 'config.yaml'),
    envFile: join(home, '.env'),
    authFile: join(home, 'auth.json'),
    stateDb: join(home, 'state.db'),
  };
}

/** The profile that the engine records as active; "default" when it records none or a name that can't be one. */
export function getActiveProfileNameSync(): string {
  let name: string;
  try {
    name = textWhenFree(join(enginePaths.OSTREL_HOME, 'active_profile')).trim();
  } catch {
    // No file: nothing but the default profile was ever made active.
    return 'default';
  }
  return isValidProfileName(name) ? name : 'default';
}

/** The checked name, or the active profile's when none is given: always a name, "default" included. */
export function profileOrActive(profile?: string | null): string {
  return profile ? profileKey(profile) : getActiveProfileNameSync();
}

/** The same, for writes that make their file, and would make the folder of a deleted profile with it. */
export function existingProfile(profile?: string | null): string {
  const name = profileOrActive(profile);
  assertProfileExists(name);
  return name;
}

export function activeStateDbPath(): string {
  return profilePaths(getActiveProfileNameSync()).stateDb;
}
