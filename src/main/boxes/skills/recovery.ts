import { moveWhenFree, removeWhenFree } from '../../../platform/files/index.ts';
import { manifestFile } from '../../box-manifest/index.ts';
import { digest, fileBytes } from '../../shared-files/index.ts';
import {
  checkFoldersIfThere,
  decodeImage,
  flushFolders,
  holds,
  isLink,
  removeScratch,
  same,
  swapFile,
} from '../disk.ts';
import { check, isDigest } from '../wire/fields.ts';
import { skillsFolder } from './state.ts';
import {
  backupFile,
  disconnectFile,
  type ProfileFile,
  type SkillMove,
  skillJournalFile,
  skillPlaces,
  stageFolder,
  treeHash,
} from './update.ts';

type JournalledFile = ProfileFile & { before: string | null; after: string };

const UNKNOWN = 'state-unknown';

/**
 * Finishes the update whose manifest was published, and undoes any other; true when no journal is left. It never
 * guesses: whatever the journal doesn't describe keeps the journal.
 */
export const recoverSkills = (root: string) => follow(root, true);

/** Whether that would go well. Writes nothing. */
export const canRecoverSkills = (root: string) => follow(root, false);

async function follow(root: string, writes: boolean): Promise<boolean> {
  try {
    const journal = fileBytes(skillJournalFile(root));
    if (journal) await settle(root, journal, writes);
    return true;
  } catch {
    // The journal stays, and with it the stage that holds the old folders.
    return false;
  }
}

async function settle(root: string, journal: Buffer, writes: boolean): Promise<void> {
  const { version, files, stage, moves, ...images } = JSON.parse(journal.toString('utf8'));
  check((version === 1 || (version === 2 && Array.isArray(files))) && Array.isArray(moves), 'journal-invalid');
  const folders = [root, skillsFolder(root), stageFolder(root, stage)];
  checkFoldersIfThere(...folders);
  const [before, after] = [decodeImage(images.before), decodeImage(images.after)];
  check(after && (holds(manifestFile(root), before) || holds(manifestFile(root), after)), UNKNOWN);
  let isCommitted = holds(manifestFile(root), after);

  const listed: JournalledFile[] = version === 2 ? files : [];
  const swaps = listed.flatMap((file, index) => swapOf(root, file, backupFile(root, stage, index), isCommitted) ?? []);
  // Before the first wait, during which somebody may save a setting.
  if (writes) for (const { path, actual, kept } of swaps) swapFile(path, actual, kept);
  const found = [];
  for (const move of moves) found.push(await locate(root, stage, move));
  // Putting an edited skill right changes no byte of the manifest, so then only the folders can tell.
  if (same(before, after)) isCommitted = found.every((it) => it.actual === it.after);

  check(
    found.every((it) => (isCommitted ? it.actual === it.after : it.isKept || !it.before || it.actual === it.before)),
    UNKNOWN,
  );
  if (!writes) return;
  for (const { places, actual, isKept, before: was } of isCommitted ? [] : found) {
    // Moved aside, not deleted: half a folder would be a state that the journal doesn't know.
    if (actual && (isKept || !was)) await moveWhenFree(places.installed, places.undone);
    if (isKept) await moveWhenFree(places.old, places.installed);
  }
  flushFolders(...folders);
  // For the same reason the journal goes before its stage.
  removeWhenFree(skillJournalFile(root));
  flushFolders(root);
  await removeScratch(stageFolder(root, stage));
}

/** What brings a profile's file to where it belongs; nothing when it is there. */
function swapOf(root: string, file: JournalledFile, backup: string, isCommitted: boolean) {
  check((file.before === null || isDigest(file.before)) && isDigest(file.after), 'journal-invalid');
  const path = disconnectFile(root, file);
  const actual = fileBytes(path);
  if ((digest(actual) ?? null) === (isCommitted ? file.after : file.before)) return undefined;
  check(!isCommitted && digest(actual) === file.after && !isLink(backup), UNKNOWN);
  const kept = fileBytes(backup);
  check((digest(kept) ?? null) === file.before, UNKNOWN);
  return { path, actual, kept };
}

async function locate(root: string, stage: string, { id, before, after }: SkillMove) {
  check(
    [before, after].every((it) => it === null || isDigest(it)),
    'journal-invalid',
  );
  const places = skillPlaces(root, stage, id);
  const [actual, old, incoming] = await Promise.all([places.installed, places.old, places.incoming].map(treeHash));
  check(
    (!actual || actual === before || actual === after) && (!old || old === before) && (!incoming || incoming === after),
    UNKNOWN,
  );
  return { places, before, after, actual, isKept: Boolean(old) };
}
