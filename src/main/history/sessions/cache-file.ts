import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import {
  type CachedSession,
  compareSessionActivity,
  hasUnrecognizedSessionInitiator,
  normalizeSessionInitiatorKind,
} from '../../../shared/history/sessions.ts';
import { profileHome, resolveGatewayProfile, safeWriteFile } from '../../engine-files/index.ts';
import { fields, parseJson } from '../json.ts';

export interface SessionCache {
  /** In order of activity, the latest first. Never changed in place. */
  readonly sessions: readonly CachedSession[];
  /** Whole Unix seconds; 0 when there was none. */
  readonly lastSync: number;
}

/** The file with a profile's conversations. What was read is kept, so that a page of the list costs no parsing. */
export function createSessionCacheFile() {
  const kept = new Map<string, { version: string; cache: SessionCache }>();

  /** An empty cache when the file is missing or damaged. The same object as long as nobody writes the file. */
  function readCache(profile?: string): SessionCache {
    const path = cacheFilePath(profile);
    const version = fileVersion(path);
    const known = kept.get(path);
    if (known?.version === version) return known.cache;
    const cache = parseCache(readText(path));
    kept.set(path, { version, cache });
    return cache;
  }

  /** A failure to write is no failure of the caller: the next sync finds everything again. */
  function writeCache(cache: SessionCache, profile?: string): void {
    const path = cacheFilePath(profile);
    const sorted = { ...cache, sessions: cache.sessions.toSorted(compareSessionActivity) };
    try {
      safeWriteFile(path, JSON.stringify(sorted));
    } catch (error) {
      console.warn('[session-cache] not written:', error);
    }
    kept.set(path, { version: fileVersion(path), cache: sorted });
  }

  return { readCache, writeCache };
}

const cacheFilePath = (profile?: string): string =>
  join(profileHome(resolveGatewayProfile(profile)), 'desktop', 'sessions.json');

function fileVersion(path: string): string {
  const stat = statSync(path, { bigint: true, throwIfNoEntry: false });
  return stat ? `${stat.ino}:${stat.mtimeNs}:${stat.size}` : '';
}

function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return ''; // Missing or unreadable: the next sync writes it anew.
  }
}

function parseCache(text: string): SessionCache {
  const { sessions, lastSync } = fields(parseJson(text));
  const rows = Array.isArray(sessions) ? sessions.filter((row) => typeof fields(row).id === 'string') : [];
  return {
    sessions: rows.map(readRow).sort(compareSessionActivity),
    lastSync: typeof lastSync === 'number' ? lastSync : 0,
  };
}

function readRow(row: CachedSession): CachedSession {
  const { unrecognizedInitiator, ...rest } = row;
  const unknown = unrecognizedInitiator === true || hasUnrecognizedSessionInitiator(row.initiatorKind);
  return {
    ...rest,
    initiatorKind: normalizeSessionInitiatorKind(row.initiatorKind),
    ...(unknown && { unrecognizedInitiator: true }),
    contextFolder: typeof row.contextFolder === 'string' ? row.contextFolder : null,
  };
}
