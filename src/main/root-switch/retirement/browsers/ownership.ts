import { posix, win32 } from 'node:path';
import { browserOrHelperImage, debugBrowserFolder } from './command-line.ts';

export interface BrowserProcessRow {
  pid: number;
  ppid: number;
  image: string;
  /** When it began; 0, and no arguments, for a process that wasn't inspected. */
  start: number;
  argv: string[];
  /** It should have been inspected, and could not be. */
  ownershipUnknown?: boolean;
}

export interface OwnershipOptions {
  platform: NodeJS.Platform;
  /** The folder's real path; null when it isn't provably inside a root. */
  canonicalize(folder: string): string | null;
}

export const sameProcess = (one: BrowserProcessRow, other?: BrowserProcessRow) =>
  one.start === other?.start && one.image === other.image && JSON.stringify(one.argv) === JSON.stringify(other.argv);

/** Learns from one inventory after the other which processes are proved to be the browsers of these folders. */
export function createOwnership(folders: readonly string[], { platform, canonicalize }: OwnershipOptions) {
  const key = (path: string) => (platform === 'win32' ? win32.resolve(path).toLowerCase() : posix.resolve(path));
  const claimed = new Set(folders.map(key));
  const expected = new Set(folders.flatMap((folder) => canonicalize(folder) ?? []).map(key));
  const captured = new Map<number, BrowserProcessRow>();
  const browsers = new Map<number, BrowserProcessRow>();
  /** May be ours, but can't be proved so: never signalled, and never taken for gone. */
  const unknown = new Set<number>();
  let initial: Set<number> | undefined;

  function captureBrowser(row: BrowserProcessRow): void {
    const folder = row.pid > 0 ? debugBrowserFolder(row.image, row.argv) : null;
    if (!folder) return;
    const real = canonicalize(folder);
    if (real === null ? !claimed.has(key(folder)) : !expected.has(key(real))) return;
    const known = captured.get(row.pid);
    if (real === null || row.start <= 0 || (known && !sameProcess(known, row))) {
      unknown.add(row.pid);
      return;
    }
    captured.set(row.pid, row);
    browsers.set(row.pid, row);
  }

  function captureDescendants(rows: readonly BrowserProcessRow[], listed: Map<number, BrowserProcessRow>): void {
    const children = Map.groupBy(rows, (row) => row.ppid);
    // A map is walked in the order of entry, what is added on the way included.
    for (const parent of captured.values()) {
      const isStillThere = sameProcess(parent, listed.get(parent.pid));
      for (const child of children.get(parent.pid) ?? []) {
        if (captured.has(child.pid)) continue;
        if (isStillThere && child.start >= parent.start && child.argv.length > 0) captured.set(child.pid, child);
        else unknown.add(child.pid);
      }
    }
  }

  function capture(rows: readonly BrowserProcessRow[]): void {
    const listed = new Map(rows.map((row) => [row.pid, row]));
    initial ??= new Set(listed.keys());
    for (const row of rows) {
      if (row.ownershipUnknown) unknown.add(row.pid);
      captureBrowser(row);
    }
    captureDescendants(rows, listed);
    if (browsers.values().every((browser) => sameProcess(browser, listed.get(browser.pid)))) return;
    // A browser has ended: what it started at the last moment has lost its parent.
    for (const { pid, ppid, image } of rows) {
      if (ppid === 1 && !initial.has(pid) && !captured.has(pid) && browserOrHelperImage(image)) unknown.add(pid);
    }
  }

  return { capture, captured, browsers, unknown };
}
