import { join } from 'node:path';
import { assertProfileExists, profileHome } from '../../profile-paths/index.ts';
import { changeSharedFile, createCachedReader, parseJsonObject } from '../../shared-files/index.ts';

/** How the interface shows a profile. */
export interface ProfileMeta {
  color?: string;
  /** The picture itself, as a data URL. */
  avatar?: string;
  [other: string]: unknown;
}

export const PROFILE_META_FILE = 'desktop-profile.json';

const read = createCachedReader((text): ProfileMeta => parseJsonObject(text) ?? {});
const metaPath = (profile: string) => join(profileHome(profile), PROFILE_META_FILE);

export function readProfileMeta(profile: string): ProfileMeta {
  return read(metaPath(profile));
}

/** Lays the patch over the record in the text; an undefined field is taken out of it. */
export const withProfileMeta = (text: string | undefined, patch: ProfileMeta): string =>
  JSON.stringify({ ...parseJsonObject(text), ...patch }, null, 2);

export function writeProfileMeta(profile: string, patch: ProfileMeta): void {
  assertProfileExists(profile);
  changeSharedFile(metaPath(profile), (text) => withProfileMeta(text, patch));
}

export const setProfileColor = (profile: string, color: string) => writeProfileMeta(profile, colorPatch(color));
export const setProfileAvatar = (profile: string, dataUrl: string) => writeProfileMeta(profile, avatarPatch(dataUrl));

export function colorPatch(color: string): ProfileMeta {
  if (!/^#[0-9a-f]{6}$/i.test(color)) throw new Error('invalid-profile-color');
  return { color };
}

/** Far more than a picture of 128 px takes. Pictures travel with every list of profiles. */
const MOST_AVATAR_CHARACTERS = 128 * 1024;

export function avatarPatch(dataUrl: string): ProfileMeta {
  if (dataUrl.length > MOST_AVATAR_CHARACTERS || !/^data:image\/[a-z0-9.+-]+;base64,[A-Za-z0-9+/=]+$/.test(dataUrl))
    throw new Error('invalid-profile-avatar');
  return { avatar: dataUrl };
}
