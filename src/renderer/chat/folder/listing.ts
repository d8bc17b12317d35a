import { type DirectoryEntry, sortEntries } from '../../../shared/project-files.ts';
import { getLocale } from '../../i18n/index.ts';
import { createLatest } from '../../latest.ts';
import { createStore } from '../../store.ts';
import { childPath } from './paths.ts';

/** Gathers a burst of changes into one reading. */
const REFRESH_DELAY_MS = 200;

export interface Listing {
  /** The last good listing of each folder; null for one that never had any. */
  readonly entries: ReadonlyMap<string, readonly DirectoryEntry[] | null>;
  readonly expanded: ReadonlySet<string>;
  readonly isLoading: boolean;
  readonly failed: boolean;
}

const sameEntries = (one: readonly DirectoryEntry[], other: readonly DirectoryEntry[]) =>
  one.length === other.length &&
  one.every((entry, at) => entry.name === other[at]?.name && entry.isDirectory === other[at].isDirectory);

/** What is known of a folder and of the open folders in it. */
export function createListing(root: string) {
  const store = createStore<Listing>({ entries: new Map(), expanded: new Set(), isLoading: true, failed: false });
  const change = (next: Partial<Listing>) => store.set({ ...store.get(), ...next });
  /** The newest reading of each folder; older ones are dropped when they answer. */
  const readings = new Map<string, object>();
  const refreshes = createLatest();
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Reads the folder, then those open in it. False when any of them couldn't be read. */
  async function read(folder: string): Promise<boolean> {
    const reading = {};
    readings.set(folder, reading);
    const answer = await window.ostrelAPI.readDirectory(folder).catch(() => null); // Shown as the panel's error.
    if (readings.get(folder) !== reading) return true;
    const { entries, expanded } = store.get();
    const before = entries.get(folder);
    const found = answer ? sortEntries(answer, getLocale()) : null;
    // Most changes are inside of files, and leave the tree as it is.
    if (!before || (found && !sameEntries(before, found))) change({ entries: new Map(entries).set(folder, found) });
    if (!found) return false;
    const open = found.filter((entry) => entry.isDirectory).map(({ name }) => childPath(folder, name));
    return (await Promise.all(open.filter((path) => expanded.has(path)).map(read))).every(Boolean);
  }

  async function refresh(): Promise<void> {
    const isNewest = refreshes.begin();
    change({ isLoading: true });
    const ok = await read(root);
    if (isNewest()) change({ isLoading: false, failed: !ok });
  }

  /** Waits for a reading under way: in a folder that never rests, each would otherwise drop the one before. */
  function scheduleRefresh(): void {
    timer ??= setTimeout(() => {
      timer = undefined;
      if (store.get().isLoading) scheduleRefresh();
      else void refresh();
    }, REFRESH_DELAY_MS);
  }

  return {
    store,
    refresh,
    scheduleRefresh,
    async setExpanded(folder: string, open: boolean): Promise<void> {
      const expanded = new Set(store.get().expanded);
      if (open) expanded.add(folder);
      else expanded.delete(folder);
      change({ expanded });
      if (open && !(await read(folder))) change({ failed: true });
    },
    stop(): void {
      clearTimeout(timer);
      timer = undefined;
      readings.clear();
    },
  };
}
