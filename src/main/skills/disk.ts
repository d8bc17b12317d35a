import { lstat, open, readdir, readFile, stat } from 'node:fs/promises';
import { whenFree } from '../../platform/files/index.ts';

/** For a `catch`: what isn't there is nothing, and every other failure stays one. */
export function ifAbsent(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT' && error.code !== 'ENOTDIR') throw error;
}

/** Whether the name is taken, be it by a link that leads nowhere. */
export const isTaken = async (path: string) => (await lstat(path).catch(ifAbsent)) !== undefined;

export const exists = async (path: string) => (await stat(path).catch(ifAbsent)) !== undefined;

export const textOf = (file: string) => whenFree(() => readFile(file, 'utf8')).catch(ifAbsent);

/** Far more than any manifest or front matter needs, and little enough to be parsed without holding the process. */
const HEAD_BYTES = 128 << 10;

/** The beginning of a file that came from outside, which may be a gigabyte long. */
export async function headOf(path: string, bytes = HEAD_BYTES): Promise<string> {
  await using file = await whenFree(() => open(path));
  const { size } = await file.stat();
  const { buffer, bytesRead } = await file.read(Buffer.alloc(Math.min(bytes, size)));
  return buffer.toString('utf8', 0, bytesRead);
}

export const headIfAny = (path: string, bytes?: number) => headOf(path, bytes).catch(ifAbsent);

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
