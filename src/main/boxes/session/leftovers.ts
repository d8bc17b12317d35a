/** What a killed run leaves in a data root. */
import { join } from 'node:path';
import { removeLeftovers } from '../../shared-files/index.ts';
import { exists, removeScratch, subfolders } from '../disk.ts';
import { skillJournalFile } from '../skills/update.ts';
import { configJournalFile } from '../store/journal.ts';

export const profileFolders = (root: string) => [
  root,
  ...subfolders(join(root, 'profiles')).map((name) => join(root, 'profiles', name)),
];

/** The profiles with a change of their settings that waits for recovery. */
export function foldersWithJournal(root: string): string[] {
  return profileFolders(root).filter((folder) => exists(configJournalFile(folder)));
}

/** The journals that stand in the way of every further change. After a session's start, those it couldn't decide. */
export function pendingJournals(root: string): string[] {
  return [...foldersWithJournal(root).map(configJournalFile), skillJournalFile(root)].filter(exists);
}

/** Half downloads and finished stages. Only while no journal needs its stage, and nothing is being prepared. */
export async function removeStaleStages(root: string): Promise<void> {
  const inside = (folder: string, form: RegExp) =>
    subfolders(folder).flatMap((name) => (form.test(name) ? join(folder, name) : []));
  const stale = [
    ...inside(root, /^\.intranet-(skills|personal)-\w+$/),
    ...inside(join(root, 'managed-mcp'), /^\.incoming-\w+$/),
  ];
  await Promise.all(stale.map(removeScratch));
  try {
    // Among the files that were staged but never published is `.env`, with all its keys.
    profileFolders(root).forEach(removeLeftovers);
  } catch {
    // No data root yet, or one that can't be written: neither stands in the way of a start.
  }
}
