import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { MAX_STAGED_BYTES } from '../../shared/chat/attachment.ts';
import { bareFileName } from '../../shared/media.ts';
import { enginePaths, profileHome } from '../profile-paths/index.ts';
import { isMissing } from '../roots/index.ts';

const STAGING = 'desktop-staging';

/** The id is the page's word: as a hash it can name no other folder. */
const folderNameOf = (sessionId: string): string => createHash('sha256').update(sessionId).digest('hex').slice(0, 32);

/** Keeps pasted bytes as a file that the engine can read, and answers its path. */
export async function stageAttachment(sessionId: string, name: string, base64: string): Promise<string> {
  if (Buffer.byteLength(base64, 'base64') > MAX_STAGED_BYTES) throw new Error('attachment-too-large');
  const folder = join(enginePaths.OSTREL_HOME, STAGING, folderNameOf(sessionId));
  await mkdir(folder, { recursive: true, mode: 0o700 });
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

/** What the engine of a profile wrote of files that came as bytes: the paths, by their end that stays when the root moves. */
export async function listAttachedCopies(profile: string): Promise<Map<string, string>> {
  const folder = join(profileHome(profile), 'attachments');
  const names = (await namesIn(folder)).filter((name) => ENGINE_COPY.test(name));
  return new Map(names.map((name) => [`attachments/${name}`, join(folder, name)]));
}

/** The same of the folders of all pasted files, which belong to no profile. */
export async function listPastedFiles(): Promise<Map<string, string>> {
  const staging = join(enginePaths.OSTREL_HOME, STAGING);
  const files = new Map<string, string>();
  for (const session of await namesIn(staging)) {
    const names = (await namesIn(join(staging, session))).filter((name) => name.startsWith('file-'));
    for (const name of names) files.set(`${STAGING}/${session}/${name}`, join(staging, session, name));
  }
  return files;
}

/** How the names begin of files that were pasted into a session. */
export const pastedInto = (sessionId: string): string => `${STAGING}/${folderNameOf(sessionId)}/`;

async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch((error) => {
    if (isMissing(error) || error.code === 'ENOTDIR') return [];
    throw error;
  });
}
