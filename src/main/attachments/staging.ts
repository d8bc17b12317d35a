import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { MAX_STAGED_BYTES } from '../../shared/chat/attachment.ts';
import { bareFileName } from '../../shared/media.ts';
import { pruneFolder } from '../media/index.ts';
import { enginePaths, profileHome } from '../profile-paths/index.ts';
import { isMissing } from '../roots/index.ts';

/** What was pasted before its chat had a session may never have been sent, so it also goes with time. */
const OWNERLESS_MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000;

/** The id is the page's word: as a hash it can name no other folder. */
function folderOf(sessionId: string): string {
  const name = createHash('sha256').update(sessionId).digest('hex').slice(0, 32);
  return join(enginePaths.OSTREL_HOME, 'desktop-staging', name);
}

/** Keeps pasted bytes as a file that the engine can read, and answers its path. */
export async function stageAttachment(sessionId: string, name: string, base64: string): Promise<string> {
  if (Buffer.byteLength(base64, 'base64') > MAX_STAGED_BYTES) throw new Error('attachment-too-large');
  const folder = folderOf(sessionId);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  if (sessionId === '') await pruneFolder(folder, { maxAgeMs: OWNERLESS_MAX_AGE_MS });
  // A folder for each, so that two files may have the same name.
  const own = await mkdtemp(join(folder, 'file-'));
  const path = join(own, bareFileName(name, 'untitled'));
  try {
    await writeFile(path, base64, { encoding: 'base64', mode: 0o600 });
  } catch (error) {
    await rm(own, { recursive: true, force: true });
    throw error;
  }
  return path;
}

/** The engine puts the time before the name; what is called otherwise, somebody else has put there. */
const ENGINE_COPY = /^\d{16,}-/;

/**
 * Copies of attached files of which only the messages tell whose they are: what the engine wrote of a file that came
 * as bytes, and the folder of each file that was pasted before its chat had a session.
 */
export async function listAttachedCopies(profile: string): Promise<string[]> {
  const list = async (folder: string, isCopy: RegExp) => {
    const names = await readdir(folder).catch((error) => (isMissing(error) ? [] : Promise.reject(error)));
    return names.filter((name) => isCopy.test(name)).map((name) => join(folder, name));
  };
  return [
    ...(await list(join(profileHome(profile), 'attachments'), ENGINE_COPY)),
    ...(await list(folderOf(''), /^file-/)),
  ];
}

/** Never fails: a copy that is left over must not hold up the deletion of its conversation. */
export async function clearStagedAttachments(sessionId: string): Promise<void> {
  if (!sessionId) return;
  try {
    await rm(folderOf(sessionId), { recursive: true, force: true });
  } catch (error) {
    console.warn('[attachments] staged files stay:', error);
  }
}
