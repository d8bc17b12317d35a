/*
 * Carries out a prepared change to the shared skill folders, the manifest and, on a disconnect,
 * the profiles' files. examineUpdate goes first: it hashes the folder trees, which takes awaiting,
 * and hands back the manifest's bytes before and after. commitUpdate takes those images as they
 * are, compares the manifest with the old one once more, and does the rest without a pause. Both
 * rely on the stage folder that the preparation made.
 */
import { mkdirSync } from 'node:fs';
import { moveInPlace } from '../../../platform/files/index.ts';
import { manifestBytes, manifestFile, parseManifest, type StoredManifest } from '../../box-manifest/index.ts';
import { createFileOnce } from '../../roots/index.ts';
import { digest, type FileImage, fileBytes } from '../../shared-files/index.ts';
import { checkFoldersIfThere, encodeImage, flushFolders, holds, isRealFolder, swapFile } from '../disk.ts';
import { sameJson } from '../same-json.ts';
import { check } from '../wire/fields.ts';
import { readState, skillsFolder } from './state.ts';
import {
  backupFile,
  disconnectFile,
  type SkillDisconnect,
  type SkillUpdate,
  skillJournalFile,
  skillPlaces,
  stageFolder,
  treeHash,
} from './update.ts';

/** The manifest's bytes before and after an update. */
export interface ManifestImages {
  before: FileImage;
  after: Uint8Array;
}

/** Throws unless all that the update was prepared against still holds. Nothing when it would change nothing. */
export async function examineUpdate(root: string, update: SkillUpdate): Promise<ManifestImages | undefined> {
  const { stage, moves, disconnect } = update;
  checkFoldersIfThere(stageFolder(root, stage), skillsFolder(root));
  check(moves.length === 0 || isRealFolder(stageFolder(root, stage)), 'invalid-directory');
  for (const { id, before, after } of moves) {
    const { installed, incoming } = skillPlaces(root, stage, id);
    // A null `after` means that the skill only leaves, so there is no incoming folder to hash.
    check((await treeHash(installed)) === before && (!after || (await treeHash(incoming)) === after), 'assets-changed');
  }

  const before = fileBytes(manifestFile(root));
  const stored = parseManifest(before);
  // A disconnect replaces the whole document with one worked out from these very bytes, so any
  // other change to the manifest would be lost. An ordinary update merges into what is stored now,
  // and needs only the skill state unchanged.
  check(!disconnect || (digest(before) ?? null) === disconnect.expectedManifest, 'manifest-changed');
  check(JSON.stringify(readState(stored) ?? null) === update.expectedState, 'assets-changed');
  const document = disconnect?.document ?? withSkills(stored, update);
  return moves.length > 0 || !sameJson(stored, document) ? { before, after: manifestBytes(document) } : undefined;
}

function withSkills(stored: StoredManifest, { next, remembered }: SkillUpdate): StoredManifest {
  return { ...stored, sharedSkills: next, ...(remembered && { deviceBox: remembered, remembered: undefined }) };
}

/**
 * Writes the journal, moves the folders and publishes the files; the manifest comes last and makes it count. Only
 * renames and small files, and no wait: a setting saved in between would leave a state that no journal describes.
 * Whether it throws or not, recovery does the rest.
 */
export function commitUpdate(
  root: string,
  update: SkillUpdate,
  manifest: ManifestImages,
  current: () => boolean,
): void {
  const { stage, moves, disconnect } = update;
  const folders = [root, skillsFolder(root), stageFolder(root, stage)];
  // Time has passed since the examination awaited its hashes, so the manifest may have changed or
  // the session stopped.
  check(current() && holds(manifestFile(root), manifest.before), 'manifest-changed');
  // The journal holds only digests of these files, so their old bytes must be kept before it
  // exists.
  if (disconnect) keepOldFiles(root, stage, disconnect);
  mkdirSync(skillsFolder(root), { recursive: true, mode: 0o700 });
  flushFolders(stageFolder(root, stage));
  check(createFileOnce(skillJournalFile(root), journalOf(update, manifest)), 'journal-exists');
  flushFolders(root);

  for (const { id, before, after } of moves) {
    const { installed, incoming, old } = skillPlaces(root, stage, id);
    // The old folder has to free the name first. With only `before` set the skill is removed, with
    // only `after` it is new, and with both it is replaced.
    if (before) moveInPlace(installed, old);
    if (after) moveInPlace(incoming, installed);
  }
  flushFolders(...folders);
  if (disconnect) publishFiles(root, disconnect, current);
  swapFile(manifestFile(root), manifest.before, manifest.after, current);
}

function journalOf({ stage, moves, disconnect }: SkillUpdate, { before, after }: ManifestImages): string {
  const files = disconnect?.files.map((it) => ({ ...it, before: digest(it.before) ?? null, after: digest(it.after) }));
  // Even an empty list of files makes this version 2; without a disconnect `files` is undefined
  // and drops out of the JSON.
  return JSON.stringify({
    version: files ? 2 : 1,
    files,
    stage,
    before: encodeImage(before),
    after: encodeImage(after),
    moves,
  });
}

function keepOldFiles(root: string, stage: string, { files }: SkillDisconnect): void {
  for (const [index, file] of files.entries()) {
    check(holds(disconnectFile(root, file), file.before), 'source-changed');
    // The index ties a backup to its entry in the journal's list, which has the same order. A file
    // that did not exist gets no backup, only a null digest there.
    if (file.before) check(createFileOnce(backupFile(root, stage, index), file.before), 'stage-invalid');
  }
}

function publishFiles(root: string, { files, references }: SkillDisconnect, current: () => boolean): void {
  for (const file of files) swapFile(disconnectFile(root, file), file.before, file.after, current);
  check(
    files.every((file) => holds(disconnectFile(root, file), file.after)),
    'disconnect-files-changed',
  );
  const written = files.map((file) => disconnectFile(root, file));
  for (const reference of references) {
    const path = disconnectFile(root, reference);
    const actual = digest(fileBytes(path)) ?? null;
    // Files that were only read must still have the digest they were planned with. Those just
    // written differ from it by design, and are let through by path.
    check(written.includes(path) || actual === reference.digest, 'disconnect-references-changed');
  }
}
