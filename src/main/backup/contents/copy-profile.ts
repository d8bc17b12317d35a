import { createReadStream, createWriteStream } from 'node:fs';
import { rm } from 'node:fs/promises';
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
import { withComputersSettings, withComputersVariables } from './computer.ts';
import { BOX_RECORD, BROUGHT_BOX_RECORD, type DocumentName, documentNamed, STORE, takenPath } from './names.ts';
import { type Inventory, MOST_DOCUMENT_BYTES } from './things/inventory.ts';

/** An empty file takes no room in an archive, but some on the disk. */
const MOST_ENTRIES = 1_000_000;

/**
 * Writes the engine's archive of one profile anew. The engine gets the copy, so that nothing arrives but what the
 * inventory tells, however oddly the original was packed, and nothing of what belongs to this computer.
 */
export async function copyProfile(
  profile: string,
  source: TarSource,
  target: string,
  inventory?: Inventory,
): Promise<void> {
  const seen = new Set<string>();
  let entries = 0;

  const looked = (path: readonly string[], size: number, bytes: AsyncIterable<Uint8Array>) =>
    inventory?.readFile(path, size, bytes) ?? bytes;

  async function copyDocument(name: DocumentName, entry: Entry, add: AddEntry): Promise<void> {
    const arriving = name === BOX_RECORD ? BROUGHT_BOX_RECORD : name;
    if (entry.size > MOST_DOCUMENT_BYTES) {
      // What belongs to the computer has to be taken out of these.
      if (name === '.env' || name === 'config.yaml') throw new ArchiveError('archive-damaged', { entry: name });
      return add({ ...entry, name: arriving, read: () => looked([name], entry.size, entry.read()) });
    }
    const brought = await buffer(entry.read());
    const change = { '.env': withComputersVariables, 'config.yaml': withComputersSettings }[name as string];
    const bytes = change?.(brought, profile) ?? brought;
    return add({
      ...entry,
      name: arriving,
      size: bytes.length,
      read: () => looked([name], bytes.length, chunksOf(bytes)),
    });
  }

  /** SQLite reads no stream, so the store lies beside the archive for a moment. */
  async function copyStore(entry: Entry, add: AddEntry): Promise<void> {
    if (!inventory) return add({ ...entry, name: STORE });
    const store = `${target}.store`;
    await pipeline(entry.read(), createWriteStream(store, { flags: 'wx', mode: 0o600 }));
    await inventory.readStore(store);
    await add({ ...entry, name: STORE, read: () => createReadStream(store) });
    await rm(store);
  }

  async function copyEntry(entry: Entry, add: AddEntry): Promise<void> {
    if (++entries > MOST_ENTRIES) throw new ArchiveError('archive-too-many-files');
    const brought = entrySegments(entry.name);
    if (!brought || entry.kind === 'other') throw new ArchiveError('archive-unsafe-entry', { entry: entry.name });
    const path = brought.length > 0 ? takenPath(brought) : undefined;
    if (!path) return skip(entry);
    const name = path.join('/');
    inventory?.noteTop(path[0] ?? '');
    const document = documentNamed(name);
    if (document || name === STORE) {
      if (entry.kind !== 'file' || seen.has(name)) throw new ArchiveError('archive-damaged', { entry: name });
      seen.add(name);
      return document ? copyDocument(document, entry, add) : copyStore(entry, add);
    }
    if (entry.kind === 'folder') return add({ ...entry, name });
    return add({ ...entry, name, read: () => looked(path, entry.size, entry.read()) });
  }

  await writeTar(target, { isCompressed: true }, (add) => readTar(source, (entry) => copyEntry(entry, add)));
}

async function* chunksOf(bytes: Buffer): AsyncIterable<Uint8Array> {
  yield bytes;
}

async function skip(entry: Entry): Promise<void> {
  for await (const _ of entry.read());
}
