/*
 * Gathers the stored pictures, attached copies and pasted files, then hands each group that isn't
 * empty to eraseUnnamed, with the names that tie its files to the deleted sessions.
 */
import { listAttachedCopies } from '../../attachments/index.ts';
import { listManagedPictures } from '../images/index.ts';
import { listPasted, pastedIntoSessions } from './pasted-files.ts';
import type { ProfileSlices } from './slices.ts';
import { eraseUnnamed, type MessageFiles, namesInSessions, pathsIn } from './unnamed-files.ts';

/**
 * The last character must be a word character, so "images/a.png." yields "a.png" without the full
 * stop. Separators may repeat, as in escaped Windows paths.
 */
const FILE_IN_IMAGES = /images[\\/]+([\w.-]+\w)/g;

/**
 * Removes the pictures, the copies and the pasted files that only messages of deleted sessions name. Call it while these
 * messages are still there.
 */
export async function eraseFiles(slices: ProfileSlices, sessionIds: readonly string[], profile: string): Promise<void> {
  const pictures: MessageFiles = {
    stored: await listManagedPictures(profile),
    word: 'images',
    namesIn: (content) => [...content.matchAll(FILE_IN_IMAGES)].map(([, name = '']) => name),
    profiles: [profile],
  };
  const copies: MessageFiles = {
    stored: await listAttachedCopies(profile),
    word: 'attachments',
    namesIn: pathsIn,
    profiles: [profile],
  };
  const pasted = await listPasted();
  for (const files of [pictures, copies, pasted]) {
    if (files.stored.size === 0) continue;
    // A pasted file that was never sent stands in no message, so the session it was pasted into
    // has to name it.
    const unsent = files === pasted ? pastedIntoSessions(pasted, sessionIds) : [];
    await eraseUnnamed(slices, files, [...unsent, ...(await namesInSessions(slices, files, sessionIds))]);
  }
}
