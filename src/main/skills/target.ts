import { profileExists, profileHome, profileKey, profileOrActive } from '../profile-paths/index.ts';

/** Whose skills are meant. */
export interface SkillTarget {
  profile: string;
  home: string;
}

export const skillTarget = (profile?: string): SkillTarget => ({
  profile: profileKey(profile),
  home: profileHome(profile),
});

/** The profile that a page names, or else the engine's active one, which stays when a tab of another profile is shown. */
export function currentSkillEnvironment(named?: string): SkillTarget {
  const profile = profileOrActive(named);
  if (!profileExists(profile)) throw new Error('skill-environment-changed');
  return skillTarget(profile);
}
