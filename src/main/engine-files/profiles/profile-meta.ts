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

/** The file may have come from somebody else: a picture that is an address would be asked for at every look. */
export function readProfileMeta(profile: string): ProfileMeta {
  const { color, avatar, ...others } = read(metaPath(profile));
  return {
    ...others,
    ...(typeof color === 'string' && isColor(color) && { color }),
    ...(typeof avatar === 'string' && isAvatar(avatar) && { avatar }),
  };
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

const isColor = (color: string) => /^#[0-9a-f]{6}$/i.test(color);

export function colorPatch(color: string): ProfileMeta {
  if (!isColor(color)) throw new Error('invalid-profile-color');
  return { color };
}

/** Far more than a picture of 128 px takes. Pictures travel with every list of profiles. */
const MOST_AVATAR_CHARACTERS = 128 * 1024;

const isAvatar = (dataUrl: string) =>
  dataUrl.length <= MOST_AVATAR_CHARACTERS && /^data:image\/[a-z0-9.+-]+;base64,[A-Za-z0-9+/=]+$/.test(dataUrl);

export function avatarPatch(dataUrl: string): ProfileMeta {
  if (!isAvatar(dataUrl)) throw new Error('invalid-profile-avatar');
  return { avatar: dataUrl };
}
