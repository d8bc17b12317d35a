import { readdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { type ImageAttachment, MAX_ATTACHMENTS_PER_MESSAGE } from '../../../shared/chat/attachment.ts';
import { isStoredPictureName } from '../../../shared/history/images.ts';
import { normalizeProfileName, profileHome } from '../../profile-paths/index.ts';
import { readManagedUpload, sameLocalPath } from './managed-upload.ts';

const DASHBOARD_UPLOAD_NAME = /^upload_\d{8}_\d{6}_\d+\.(?:png|jpe?g|gif|webp)$/i;

/** A profile may have come with a backup from another path or another system, with its pictures. */
const IN_AN_IMAGE_FOLDER = /[\\/]images[\\/]([^\\/]+)$/i;

/** The images that the "@image:" lines of a message name. */
export async function loadManagedHistoryUploads(
  paths: readonly string[],
  profile: string | undefined,
  messageId: number,
): Promise<ImageAttachment[]> {
  const folder = await imageFolder(profile);
  if (!folder) return [];
  const images: ImageAttachment[] = [];
  for (const [position, path] of paths.slice(0, MAX_ATTACHMENTS_PER_MESSAGE).entries()) {
    const name = IN_AN_IMAGE_FOLDER.exec(path)?.[1] ?? '';
    if (!DASHBOARD_UPLOAD_NAME.test(name)) continue;
    const image = await readManagedUpload(join(folder, name), `db-upload-${messageId}-${position}`);
    if (image) images.push(image);
  }
  return images;
}

/**
 * The image that a message names in place of showing it. Anybody who can write to the agent can write such a text, so
 * only files in the profile's own image folder are read.
 */
export async function attachmentFromLocalVisionImagePath(
  path: string,
  id: string,
  profile?: string,
): Promise<ImageAttachment | undefined> {
  const name = IN_AN_IMAGE_FOLDER.exec(path)?.[1];
  const folder = name && (await imageFolder(profile));
  return folder ? readManagedUpload(join(folder, name), id) : undefined;
}

/** The paths of the pictures that the engine has stored for prompts, by their names. */
export async function listManagedPictures(profile?: string): Promise<Map<string, string>> {
  const folder = await imageFolder(profile);
  if (!folder) return new Map();
  const names = (await readdir(folder)).filter(isStoredPictureName);
  return new Map(names.map((name) => [name, join(folder, name)]));
}

/**
 * Where the engine keeps a profile's prompt images. Nothing when the folder is missing, lies on the network, or a link on
 * the way leads elsewhere.
 */
async function imageFolder(profile?: string): Promise<string | undefined> {
  const logical = join(profileHome(profile), 'images');
  if (isNetworkPath(logical)) return undefined;
  try {
    const name = normalizeProfileName(profile);
    const root = await realpath(profileHome());
    const real = join(name ? join(root, 'profiles', name) : root, 'images');
    const safe = !isNetworkPath(real) && sameLocalPath(await realpath(logical), real);
    return safe ? real : undefined;
  } catch {
    return undefined; // No folder, no images.
  }
}

const isNetworkPath = (path: string): boolean => process.platform === 'win32' && path.startsWith('\\\\');
