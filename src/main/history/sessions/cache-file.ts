import { existsSync, mkdirSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { moveWhenFree } from '../../../platform/files/index.ts';
import { type CachedSession, compareSessionActivity } from '../../../shared/history/sessions.ts';
import { profileHome, profileOrActive } from '../../profile-paths/index.ts';
import { readCacheText, writeCacheText } from './cache-text.ts';

/** From the profile's folder on. */
export const SESSION_LIST = join('desktop', 'sessions.json');
/** The file only spares the next start its wait for the first sync, so it may lag behind. */
const WRITE_AFTER_MS = 5 * 60_000;

interface SessionCache {
  /** In order of activity, the latest first. Replaced, never changed in place. */
  readonly sessions: readonly CachedSession[];
  /** Counts at once, and reaches the file some time later. */
  replace(sessions: readonly CachedSession[]): void;
  /** Writes what the file lacks. Never fails: the next sync finds everything again. */
  flush(): Promise<void>;
}

function openCache(path: string) {
  let version = fileVersion(path);
  let sessions: readonly CachedSession[] = [];
  let written = sessions;
  let writing = Promise.resolve();
  let timer: NodeJS.Timeout | undefined;

  /** False once somebody else has removed or replaced the file, for instance with its profile. */
  const isCurrent = () => fileVersion(path) === version;

  async function write(): Promise<void> {
    const rows = sessions;
    if (rows === written || !isCurrent() || !existsSync(dirname(dirname(path)))) return;
    mkdirSync(dirname(path), { recursive: true });
    // Always the same name, so that a killed process leaves no copy that a deletion wouldn't reach.
    await writeCacheText(`${path}.part`, rows);
    await moveWhenFree(`${path}.part`, path);
    version = fileVersion(path);
    written = rows;
  }

  const cache: SessionCache = {
    get sessions() {
      return sessions;
    },
    replace(next) {
      sessions = next;
      timer ??= setTimeout(cache.flush, version === '' ? 0 : WRITE_AFTER_MS).unref();
    },
    flush() {
      clearTimeout(timer);
      timer = undefined;
      writing = writing.then(write).catch((error) => console.warn('[session-cache] not written:', error));
      return writing;
    },
  };
  const loaded = readCacheText(path).then((rows) => {
    sessions = rows.sort(compareSessionActivity);
    written = sessions;
    return cache;
  });
  return { loaded, isCurrent, flush: cache.flush };
}

/** The files with each profile's conversations. What was read is kept, so that a page of the list costs no parsing. */
function createSessionCaches() {
  const kept = new Map<string, ReturnType<typeof openCache>>();

  /** The same object as long as nobody else writes the file. */
  function readCache(profile?: string): Promise<SessionCache> {
    const path = join(profileHome(profileOrActive(profile)), SESSION_LIST);
    const known = kept.get(path);
    const cache = known?.isCurrent() ? known : openCache(path);
    kept.set(path, cache);
    return cache.loaded;
  }

  return { readCache, flushSessionCaches: () => Promise.all(kept.values().map((cache) => cache.flush())) };
}

function fileVersion(path: string): string {
  const stat = statSync(path, { bigint: true, throwIfNoEntry: false });
  return stat ? `${stat.ino}:${stat.mtimeNs}:${stat.size}` : '';
}

export const { readCache, flushSessionCaches } = createSessionCaches();
