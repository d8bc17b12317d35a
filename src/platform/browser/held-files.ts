/** An upgrade replaces the interface under a running application. A file that is open stays readable as it was. */
import { type FileHandle, open, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';

const held = new Map<string, FileHandle>();

/** Keeps every file below `folder` open for as long as this process lives. */
export async function holdFiles(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const file = join(entry.parentPath, entry.name);
    if (entry.isFile()) held.set(file, await open(file));
  }
}

/** The file as it was when it was taken hold of; any other as it is now. */
export async function readHeldFile(file: string): Promise<Buffer> {
  const handle = held.get(file);
  if (!handle) return readFile(file);
  const { size } = await handle.stat();
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(size), 0, size, 0);
  return buffer.subarray(0, bytesRead);
}
