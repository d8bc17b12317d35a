import { lstat, readdir, readFile, stat } from 'node:fs/promises';

/** For a `catch`: what isn't there is nothing, and every other failure stays one. */
export function ifAbsent(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT' && error.code !== 'ENOTDIR') throw error;
}

/** Whether the name is taken, be it by a link that leads nowhere. */
export const isTaken = async (path: string) => (await lstat(path).catch(ifAbsent)) !== undefined;

export const exists = async (path: string) => (await stat(path).catch(ifAbsent)) !== undefined;

export const textOf = (file: string) => readFile(file, 'utf8').catch(ifAbsent);

export const namesIn = async (folder: string) => ((await readdir(folder).catch(ifAbsent)) ?? []).sort();

/** The folders directly in a folder, without links to any. */
export async function listSubdirs(folder: string): Promise<string[]> {
  const entries = (await readdir(folder, { withFileTypes: true }).catch(ifAbsent)) ?? [];
  return entries.flatMap((entry) => (entry.isDirectory() ? [entry.name] : [])).sort();
}

export async function filterAsync<T>(items: readonly T[], keep: (item: T) => Promise<boolean>): Promise<T[]> {
  const kept = await Promise.all(items.map(keep));
  return items.filter((_, index) => kept[index]);
}
