import { opendir, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type DirectoryEntry, sortEntries } from '../../shared/project-files.ts';

/** Null when the folder can't be listed. A link to a folder counts as a folder. */
export async function readDirectory(folder: string): Promise<DirectoryEntry[] | null> {
  try {
    const entries: DirectoryEntry[] = [];
    const links: DirectoryEntry[] = [];
    for (const found of await readdir(folder, { withFileTypes: true })) {
      const entry = { name: found.name, isDirectory: found.isDirectory() };
      entries.push(entry);
      if (found.isSymbolicLink()) links.push(entry);
    }
    await Promise.all(
      links.map(async (link) => {
        const target = await stat(join(folder, link.name)).catch(() => null); // A broken link is listed as a file.
        link.isDirectory = target?.isDirectory() ?? false;
      }),
    );
    return sortEntries(entries);
  } catch {
    return null; // Gone, not a folder, or not ours to read: the panel says the same to all of them.
  }
}

/** Costs the same however much the folder holds, so it can be asked before each message. */
export async function canReadDirectory(folder: string): Promise<boolean> {
  try {
    await (await opendir(folder)).close();
    return true;
  } catch {
    return false; // As above.
  }
}
