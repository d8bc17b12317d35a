import { readdir, realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { ImageAttachment } from '../../../shared/chat/attachment.ts';
import { normalizeProfileName, profileHome } from '../../profile-paths/index.ts';
import { readManagedUpload, sameLocalPath } from './managed-upload.ts';

const MAX_ATTACHMENTS_PER_MESSAGE = 10;
const DASHBOARD_UPLOAD_NAME = /^upload_\d{8}_\d{6}_\d+\.(?:png|jpe?g|gif|webp)$/i;
const STORED_PICTURE_NAME = /^(?:upload|clip|pdf_p\d+)_\d{8}_\d{6}_\d+\.\w+$/i;

/** The folder in which the engine keeps a profile's prompt images, by its usual and by its real path. */
interface ImageFolder {
  logical: string;
  real: string;
}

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
    if (!DASHBOARD_UPLOAD_NAME.test(basename(path))) continue;
    const image = await readFrom(folder, path, `db-upload-${messageId}-${position}`);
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
  const folder = path ? await imageFolder(profile) : undefined;
  return folder && readFrom(folder, path, id);
}

/** The paths of the pictures that the engine has stored for prompts, by their names. */
export async function listManagedPictures(profile?: string): Promise<Map<string, string>> {
  const folder = await imageFolder(profile);
  if (!folder) return new Map();
  const names = (await readdir(folder.real)).filter((name) => STORED_PICTURE_NAME.test(name));
  return new Map(names.map((name) => [name, join(folder.real, name)]));
}

/** Nothing when the folder is missing, lies on the network, or a link on the way leads elsewhere. */
async function imageFolder(profile?: string): Promise<ImageFolder | undefined> {
  const logical = join(profileHome(profile), 'images');
  if (isNetworkPath(logical)) return undefined;
  try {
    const name = normalizeProfileName(profile);
    const root = await realpath(profileHome());
    const real = join(name ? join(root, 'profiles', name) : root, 'images');
    const safe = !isNetworkPath(real) && sameLocalPath(await realpath(logical), real);
    return safe ? { logical, real } : undefined;
  } catch {
    return undefined; // No folder, no images.
  }
}

async function readFrom(folder: ImageFolder, path: string, id: string): Promise<ImageAttachment | undefined> {
  const inside = [folder.logical, folder.real].some((it) => sameLocalPath(dirname(path), it));
  return inside ? readManagedUpload(join(folder.real, basename(path)), id) : undefined;
}

const isNetworkPath = (path: string): boolean => process.platform === 'win32' && path.startsWith('\\\\');
