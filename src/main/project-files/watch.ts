import { type FSWatcher, watch } from 'node:fs';
import { isAbsolute, relative, sep } from 'node:path';

const IGNORED_PARTS = new Set(['.git', 'node_modules', '.worktrees', '.venv', 'venv', 'dist', 'build', 'out', '.next']);
const MAX_WATCHED_DIRECTORIES = 32;

const isIgnored = (path: string) => path.split(/[\\/]/).some((part) => IGNORED_PARTS.has(part));

export function isVisibleChild(root: string, directory: string): boolean {
  if (!isAbsolute(directory)) return false;
  const inside = relative(root, directory);
  return inside !== '' && inside.split(sep)[0] !== '..' && !isAbsolute(inside) && !isIgnored(inside);
}

/** Watches the root and the open folders in it, none of them in depth. Null when the root can't be watched. */
export function watchProjectDirectories(
  root: string,
  expanded: readonly string[],
  onChange: () => void,
): { close(): void } | null {
  const folders = [root, ...new Set(expanded.filter((folder) => isVisibleChild(root, folder)))];
  const watchers: FSWatcher[] = [];
  function close(): void {
    for (const watcher of watchers.splice(0)) watcher.close();
  }
  for (const folder of folders.slice(0, MAX_WATCHED_DIRECTORIES)) {
    try {
      const watcher = watch(folder, (_, name) => {
        if (!name || !isIgnored(name)) onChange();
      });
      watcher.on('error', () => (folder === root ? close() : watcher.close()));
      watchers.push(watcher);
    } catch {
      if (folder === root) return null; // Any other may have gone since it was listed.
    }
  }
  return { close };
}
