/** A backup is a tar archive with a mark and, for each profile, the engine's own archive of it. */
import { createReadStream } from 'node:fs';
import { rm, stat, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { type AddEntry, ArchiveError, type Entry, readTar, withTarFile, writeTar } from '../../archives/index.ts';
import { isValidProfileName } from '../../profile-paths/index.ts';
import { copyProfile } from './copy-profile.ts';
import type { ProfileSettings } from './settings.ts';

const MARK = 'quorvel-backup-1';
const SUFFIX = '.tar.gz';

export interface PackedProfile {
  profile: string;
  /** The engine's archive of it. */
  file: string;
  archived: ProfileSettings;
}

/** Writes a backup. What `fill` adds is removed from where it was, or a full disk would hold everything twice. */
export async function packBackup(
  file: string,
  fill: (add: (profile: string, archive: string) => Promise<void>) => Promise<void>,
): Promise<void> {
  async function addProfile(add: AddEntry, profile: string, archive: string): Promise<void> {
    const { size, mtime } = await stat(archive);
    await add({ name: profile + SUFFIX, kind: 'file', size, mtime, read: () => createReadStream(archive) });
    await rm(archive);
  }
  await writeTar(file, { isCompressed: false }, async (add) => {
    await add({ name: MARK, kind: 'file', size: 0 });
    await fill((profile, archive) => addProfile(add, profile, archive));
  });
}

/**
 * Takes a backup apart into `folder`. An engine's archive of a single profile, as earlier versions made them, belongs to
 * `owner`. Rejects with an `ArchiveError` unless all of it can be read, and fits on the disk.
 */
export async function unpackBackup(backup: string, owner: string, folder: string): Promise<PackedProfile[]> {
  const { bavail, bsize } = await statfs(folder);
  const maxBytes = bavail * bsize;
  const packed: PackedProfile[] = [];
  let isMarked = false;

  async function take(profile: string, source: { bytes: AsyncIterable<Uint8Array> }): Promise<void> {
    const file = join(folder, profile + SUFFIX);
    packed.push({
      profile,
      file,
      archived: await copyProfile(profile, { ...source, isCompressed: true, maxBytes }, file),
    });
  }

  async function takeEntry({ name, kind, size, read }: Entry): Promise<void> {
    const profile = name.endsWith(SUFFIX) && name.slice(0, -SUFFIX.length);
    if (name === MARK && size === 0) isMarked = true;
    else if (kind === 'file' && isMarked && isValidProfileName(profile) && packed.every((it) => it.profile !== profile))
      await take(profile, { bytes: read() });
    else throw new ArchiveError('archive-damaged', { entry: name });
  }

  await withTarFile(backup, (source) =>
    source.isCompressed ? take(owner, source) : readTar({ ...source, maxBytes }, takeEntry),
  );
  if (packed.length === 0) throw new ArchiveError('archive-damaged');
  return packed;
}
