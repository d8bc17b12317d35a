import type { profilesEn } from '../i18n/en/profiles.ts';

/** One row of the list of profiles. */
export interface ProfileSummary {
  id: string;
  name: string;
  isDefault: boolean;
  isActive: boolean;
  model?: string;
  provider?: string;
  skillCount: number;
  gatewayRunning: boolean;
  color?: string;
  avatar?: string;
}

export type ProfileCreateResult =
  /** `lacksKeys`: a clone whose source gets its keys from a secret manager, of which no copy is written. */
  | { success: true; id: string; lacksKeys?: true }
  /** "profile-name-invalid" or "-reserved", "profile-exists", "profile-not-found" for a clone's source, or a sentence. */
  | { success: false; error?: string };

/** It is also a folder's name and a word on command lines. */
export const PROFILE_NAME = /^[a-z0-9][a-z0-9_-]{0,63}$/;

/** An outcome whose words the page has. */
export const profileRefused = (error: keyof typeof profilesEn.refusals) => ({ success: false, error }) as const;

/** The name that requests use for a profile. */
export const getProfileId = (profile: ProfileSummary): string => profile.id;

export const PROFILE_COLORS = [
  '#3498DB',
  '#1ABC9C',
  '#2ECC71',
  '#9B59B6',
  '#E67E22',
  '#E74C3C',
  '#16A085',
  '#2980B9',
  '#8E44AD',
  '#27AE60',
  '#D35400',
  '#C0392B',
  '#F39C12',
  '#34495E',
  '#E84393',
  '#00B894',
  '#0984E3',
  '#6C5CE7',
  '#FD79A8',
  '#00CEC9',
  '#FDCB6E',
  '#636E72',
];
