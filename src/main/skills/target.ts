import { getActiveProfileNameSync, profileHome, profileKey } from '../profile-paths/index.ts';

/** Whose skills are meant. */
export interface SkillTarget {
  profile: string;
  home: string;
}

export const skillTarget = (profile?: string): SkillTarget => ({
  profile: profileKey(profile),
  home: profileHome(profile),
});

/** The active profile. A page that still shows another one is refused. */
export function currentSkillEnvironment(expected?: string): SkillTarget {
  const active = getActiveProfileNameSync();
  if (expected !== undefined && expected !== null && profileKey(expected) !== active)
    throw new Error('skill-environment-changed');
  return skillTarget(active);
}
