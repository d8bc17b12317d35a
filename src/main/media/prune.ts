import { lstat, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';

/** Deletes the entries of a folder that are too old, and the oldest beyond `keep`. */
export async function pruneFolder(folder: string, { maxAgeMs, keep = Infinity }: { maxAgeMs: number; keep?: number }) {
  try {
    const paths = (await readdir(folder)).map((name) => join(folder, name));
    const entries = await Promise.all(paths.map(async (path) => ({ path, time: (await lstat(path)).mtimeMs })));
    for (const [rank, { path, time }] of entries.sort((a, b) => b.time - a.time).entries()) {
      if (rank >= keep || Date.now() - time > maxAgeMs) await rm(path, { recursive: true, force: true });
    }
  } catch (error) {
    console.warn('[media] old files stay:', error); // Held open by a viewer, say: the next time tries again.
  }
}
