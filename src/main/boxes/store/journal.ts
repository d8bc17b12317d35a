/**
 * The journal holds both images of `config.yaml` and of the manifest, but only digests of `.env`, whose keys must not
 * lie in a second file. So `.env` is published first, and after a crash its state decides the direction.
 */
import { join } from 'node:path';
import { boxProfileKey, manifestFile } from '../../box-manifest/index.ts';
import { createFileOnce } from '../../roots/index.ts';
import {
  digest,
  type FileImage,
  fileBytes,
  prepareFileReplacement,
  removeIfUnchanged,
  type StagedFileChange,
} from '../../shared-files/index.ts';
import { decodeImage, encodeImage, flushFolders, holds, same, swapFile } from '../disk.ts';
import { check, isDigest } from '../wire/fields.ts';
import type { Changes, ProfilePlace } from './present.ts';

export const configJournalFile = (profileDir: string) => join(profileDir, '.intranet-config-transaction.json');

/** All three files or none. It never waits, so that no other writer of this process gets in between. */
export function publishChanges(
  place: ProfilePlace,
  changes: Changes,
  current: () => boolean,
): 'committed' | 'failed' | 'recovery-required' {
  const files = [changes.env, changes.config, changes.manifest];
  const journal = journalOf(place, changes);
  const staged: StagedFileChange[] = [];
  let isJournalled = false;
  try {
    for (const { file, before, after } of files) {
      if (after)
        staged.push(
          prepareFileReplacement(file, after, { expected: { bytes: before, current, version: () => 'box' } }),
        );
    }
    check(current() && files.every(({ file, before }) => holds(file, before)), 'source-changed');
    isJournalled = createFileOnce(configJournalFile(place.profileDir), journal);
    check(isJournalled, 'journal-exists');
    flush(place);
    for (const change of staged) {
      check(change.publish(), 'publish-failed');
      flush(place);
    }
    check(current() && staged.every((change) => change.matches()), 'publish-unverified');
  } catch {
    // Whichever step it was, the way back is the same.
    const isRestored = staged
      .toReversed()
      .map((change) => change.rollback())
      .every(Boolean);
    return isRestored && (!isJournalled || closeJournal(place, journal)) ? 'failed' : 'recovery-required';
  }
  return closeJournal(place, journal) ? 'committed' : 'recovery-required';
}

function journalOf({ root, profileDir }: ProfilePlace, { env, config, manifest }: Changes): Buffer {
  const journal = {
    version: 3,
    profileKey: boxProfileKey(root, profileDir),
    env: env.after && { before: digest(env.before) ?? null, after: digest(env.after) },
    before: [config.before, manifest.before].map(encodeImage),
    after: [config.after, manifest.after].map(encodeImage),
  };
  return Buffer.from(JSON.stringify(journal));
}

/** Whether the journal, if there is one, can be followed. Writes nothing. */
export function canRecoverChanges(place: ProfilePlace): boolean {
  try {
    const journal = fileBytes(configJournalFile(place.profileDir));
    return !journal || wayOut(place, journal).length > 0;
  } catch {
    return false; // It stays for whoever can.
  }
}

/** Finishes or undoes what a killed run began. False, with the journal kept, where a file is neither old nor new. */
export function recoverChanges(place: ProfilePlace): boolean {
  try {
    const journal = fileBytes(configJournalFile(place.profileDir));
    if (!journal) return true;
    for (const { file, actual, target } of wayOut(place, journal))
      if (!same(actual, target)) swapFile(file, actual, target);
    return closeJournal(place, journal);
  } catch {
    // A journal that can't be read or followed stays for whoever can.
    return false;
  }
}

function wayOut({ root, profileDir }: ProfilePlace, journal: Buffer) {
  const { version, profileKey, env, ...images } = JSON.parse(journal.toString('utf8'));
  check(
    version === 1 || version === 2 || (version === 3 && profileKey === boxProfileKey(root, profileDir)),
    'journal-invalid',
  );
  const [before, after] = [pairOf(images.before), pairOf(images.after)];
  // Journals of earlier versions speak of the manifest in the profile's own folder.
  const files = [join(profileDir, 'config.yaml'), manifestFile(version === 3 ? root : profileDir)].map(
    (file, index) => {
      const actual = fileBytes(file);
      check(after[index] && (same(actual, before[index]) || same(actual, after[index])), 'file-unknown');
      return { file, actual, before: before[index], after: after[index] };
    },
  );

  let goesForward = files.every((it) => same(it.actual, it.after));
  if (version === 2 || (version === 3 && env !== undefined)) {
    const actual = digest(fileBytes(join(profileDir, '.env'))) ?? null;
    check((env.before === null || isDigest(env.before)) && isDigest(env.after), 'journal-invalid');
    check(actual === env.before || actual === env.after, 'file-unknown');
    goesForward = actual === env.after;
  }
  return files.toReversed().map((it) => ({ ...it, target: goesForward ? it.after : it.before }));
}

function pairOf(encoded: unknown): FileImage[] {
  check(Array.isArray(encoded) && encoded.length === 2, 'journal-invalid');
  return encoded.map(decodeImage);
}

function closeJournal(place: ProfilePlace, journal: Buffer): boolean {
  try {
    flush(place);
    check(removeIfUnchanged(configJournalFile(place.profileDir), journal), 'journal-changed');
    flush(place);
    return true;
  } catch {
    // The next recovery looks again.
    return false;
  }
}

const flush = ({ root, profileDir }: ProfilePlace) => flushFolders(profileDir, root);
