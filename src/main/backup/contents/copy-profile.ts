import { createReadStream, createWriteStream } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import {
  type AddEntry,
  ArchiveError,
  type Entry,
  entrySegments,
  readTar,
  type TarSource,
  writeTar,
} from '../../archives/index.ts';
import { pauseOverdueJobs } from '../../schedules/index.ts';
import { withComputersSettings, withComputersVariables } from './computer.ts';
import {
  BOX_RECORD,
  BROUGHT_BOX_RECORD,
  BROUGHT_JOBS,
  type DocumentName,
  documentNamed,
  type StoreName,
  storeNamed,
  takenPath,
} from './names.ts';
import type { Server } from './servers.ts';
import type { RenewStore } from './store/renew.ts';
import { type Inventory, MOST_DOCUMENT_BYTES } from './things/inventory.ts';

/** An empty file takes no room in an archive, but some on the disk. */
const MOST_ENTRIES = 1_000_000;
/** Schedules are read however many they are, or the overdue ones would all run at once. */
const MOST_SCHEDULE_BYTES = 64 << 20;

interface CopyParts {
  /** Notes what the profile brings. */
  inventory: Inventory;
  renewStore: RenewStore;
  /** Called when the archive has been read; tells where models and providers stand, here and in the whole backup. */
  knownServers(): Promise<readonly Server[]>;
}

/**
 * Writes the engine's archive of one profile anew. The engine gets the copy, so that nothing arrives but what the
 * inventory tells, however oddly the original was packed, and nothing of what belongs to this computer.
 */
export async function copyProfile(
  profile: string,
  source: TarSource,
  target: string,
  { inventory, renewStore, knownServers }: CopyParts,
): Promise<void> {
  const seen = new Set<string>();
  const stores: [name: StoreName, entry: Entry][] = [];
  let entries = 0;

  async function copyDocument(name: DocumentName, entry: Entry, add: AddEntry): Promise<void> {
    const arriving = name === BOX_RECORD ? BROUGHT_BOX_RECORD : name;
    const isSchedules = name === 'cron/jobs.json';
    if (entry.size > (isSchedules ? MOST_SCHEDULE_BYTES : MOST_DOCUMENT_BYTES)) {
      // None of these may arrive as it stands.
      if (name === '.env' || name === 'config.yaml' || isSchedules)
        throw new ArchiveError('archive-damaged', { entry: name });
      return add({ ...entry, name: arriving, read: () => inventory.readFile([name], entry.size, entry.read()) });
    }
    const brought = await buffer(entry.read());
    if (isSchedules) return copyJobs(name, brought, entry, add);
    const change = { '.env': withComputersVariables, 'config.yaml': withComputersSettings }[name as string];
    const bytes = change?.(brought, profile) ?? brought;
    return add({
      ...entry,
      name: arriving,
      size: bytes.length,
      read: () => inventory.readFile([name], bytes.length, chunksOf(bytes)),
    });
  }

  /** The inventory tells of them as they were. */
  async function copyJobs(name: DocumentName, brought: Buffer, entry: Entry, add: AddEntry): Promise<void> {
    for await (const _ of inventory.readFile([name], brought.length, chunksOf(brought)));
    const { store, ids } = pauseOverdueJobs(brought);
    await add({ ...entry, name, size: store.length, read: () => chunksOf(store) });
    const paused = Buffer.from(JSON.stringify(ids));
    if (ids.length > 0) await add({ ...entry, name: BROUGHT_JOBS, size: paused.length, read: () => chunksOf(paused) });
  }

  /** SQLite reads no stream, so the store lies beside the archive until its turn comes. */
  async function holdStore(name: StoreName, entry: Entry): Promise<void> {
    await pipeline(entry.read(), createWriteStream(`${target}.${name}`, { flags: 'wx', mode: 0o600 }));
    stores.push([name, entry]);
  }

  async function addStores(add: AddEntry): Promise<void> {
    const servers = await knownServers();
    for (const [name, entry] of stores) {
      const [archived, file] = [`${target}.${name}`, `${target}.new-${name}`];
      inventory.noteLostRows(name, await renewStore(name, archived, file, servers));
      await rm(archived, { recursive: true, maxRetries: 9 });
      await add({ ...entry, name, size: (await stat(file)).size, read: () => createReadStream(file) });
      await rm(file, { recursive: true, maxRetries: 9 });
    }
  }

  async function copyEntry(entry: Entry, add: AddEntry): Promise<void> {
    if (++entries > MOST_ENTRIES) throw new ArchiveError('archive-too-many-files');
    const brought = entrySegments(entry.name);
    if (!brought || entry.kind === 'other') throw new ArchiveError('archive-unsafe-entry', { entry: entry.name });
    const path = brought.length > 0 ? takenPath(brought) : undefined;
    if (!path) return skip(entry);
    const name = path.join('/');
    inventory.noteTop(path[0] ?? '');
    const [document, store] = [documentNamed(name), storeNamed(name)];
    if (document || store) {
      if (entry.kind !== 'file' || seen.has(name)) throw new ArchiveError('archive-damaged', { entry: name });
      seen.add(name);
    }
    if (document) return copyDocument(document, entry, add);
    if (store) return holdStore(store, entry);
    if (entry.kind === 'folder') return add({ ...entry, name });
    return add({ ...entry, name, read: () => inventory.readFile(path, entry.size, entry.read()) });
  }

  await writeTar(target, { isCompressed: true }, async (add) => {
    await readTar(source, (entry) => copyEntry(entry, add));
    await addStores(add);
  });
}

async function* chunksOf(bytes: Buffer): AsyncIterable<Uint8Array> {
  yield bytes;
}

async function skip(entry: Entry): Promise<void> {
  for await (const _ of entry.read());
}
