/** A backup is a tar archive with a mark and, for each profile, the engine's own archive of it. */
import { createHash, type Hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { rm, stat, statfs } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { type AddEntry, ArchiveError, type Entry, readTar, withTarFile, writeTar } from '../../archives/index.ts';
import { isValidProfileName } from '../../profile-paths/index.ts';
import { copyProfile } from './copy-profile.ts';
import { type Server, serversHere } from './servers.ts';
import { createStoreRenewal } from './store/renew.ts';
import type { Inventory } from './things/inventory.ts';

const MARK = 'quorvel-backup-1';
const SUFFIX = '.tar.gz';
/** Earlier versions made an archive of each profile, and named it after the profile and the time. */
const OF_ONE_PROFILE = /^quorvel-(.+)-\d{4}-\d\d-\d\d/;

export interface PackedProfile {
  profile: string;
  /** The engine's archive of it. */
  file: string;
}

export interface UnpackedBackup {
  /** Of the backup's bytes, all of which were read for what is here. */
  digest: string;
  profiles: PackedProfile[];
}

/** Writes a backup. What `fill` adds is removed from where it was, or a full disk would hold everything twice. */
export async function packBackup(
  file: string,
  fill: (add: (profile: string, archive: string) => Promise<void>) => Promise<void>,
): Promise<void> {
  async function addProfile(add: AddEntry, profile: string, archive: string): Promise<void> {
    const { size, mtime } = await stat(archive);
    await add({ name: profile + SUFFIX, kind: 'file', size, mtime, read: () => createReadStream(archive) });
    await rm(archive, { recursive: true, maxRetries: 9 });
  }
  await writeTar(file, { isCompressed: false }, async (add) => {
    await add({ name: MARK, kind: 'file', size: 0 });
    await fill((profile, archive) => addProfile(add, profile, archive));
  });
}

/**
 * Takes a backup apart into `folder`. An engine's archive of a single profile belongs to the one in its name, else to
 * `owner`. Rejects with an `ArchiveError` unless all of it can be read, and fits on the disk. `look` gives the
 * inventory that notes what a profile brings.
 */
export async function unpackBackup(
  backup: string,
  owner: string,
  folder: string,
  look: (profile: string) => Inventory,
): Promise<UnpackedBackup> {
  const named = OF_ONE_PROFILE.exec(basename(backup))?.[1];
  const sum = createHash('sha256');
  const { bavail, bsize } = await statfs(folder);
  const maxBytes = bavail * bsize;
  const packed: PackedProfile[] = [];
  const renewStore = createStoreRenewal(folder);
  const servers: Server[] = [];
  /** The copies that wait for the end of the backup: only then is it known which servers are in it. */
  const waiting: { goOn: PromiseWithResolvers<readonly Server[]>; copy: Promise<void> }[] = [];
  let isMarked = false;

  async function take(profile: string, { bytes }: { bytes: AsyncIterable<Uint8Array> }): Promise<void> {
    const file = join(folder, profile + SUFFIX);
    const inventory = look(profile);
    const [read, goOn] = [Promise.withResolvers<void>(), Promise.withResolvers<readonly Server[]>()];
    goOn.promise.catch(() => {}); // A copy that has failed waits for nothing.
    const knownServers = () => {
      read.resolve();
      return goOn.promise;
    };
    const source = { bytes, isCompressed: true, maxBytes };
    const copy = copyProfile(profile, source, file, { inventory, renewStore, knownServers });
    waiting.push({ goOn, copy });
    await Promise.race([read.promise, copy]);
    servers.push(...inventory.servers());
    packed.push({ profile, file });
  }

  async function takeEntry({ name, kind, size, read }: Entry): Promise<void> {
    const profile = name.endsWith(SUFFIX) && name.slice(0, -SUFFIX.length);
    if (name === MARK && size === 0) isMarked = true;
    else if (kind === 'file' && isMarked && isValidProfileName(profile) && packed.every((it) => it.profile !== profile))
      await take(profile, { bytes: read() });
    else throw new ArchiveError('archive-damaged', { entry: name });
  }

  try {
    await withTarFile(backup, ({ bytes: read, isCompressed }) => {
      const bytes = counted(read, sum);
      if (!isCompressed) return readTar({ bytes, isCompressed, maxBytes }, takeEntry);
      return take(isValidProfileName(named) ? named : owner, { bytes });
    });
    if (packed.length === 0) throw new ArchiveError('archive-damaged');
    servers.push(...(await serversHere()));
    for (const { goOn, copy } of waiting) {
      goOn.resolve(servers);
      await copy;
    }
  } catch (error) {
    for (const { goOn } of waiting) goOn.reject(error);
    await Promise.allSettled(waiting.map(({ copy }) => copy)); // nobody writes in the folder any more
    throw error;
  }
  return { digest: sum.digest('hex'), profiles: packed };
}

async function* counted(bytes: AsyncIterable<Uint8Array>, sum: Hash) {
  for await (const chunk of bytes) {
    sum.update(chunk);
    yield chunk;
  }
}
