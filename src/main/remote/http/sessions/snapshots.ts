import { createHash } from 'node:crypto';
import { type CachedSession, compareSessionActivity } from '../../../../shared/history/sessions.ts';
import { RemoteError } from '../../failure.ts';
import { namedProfile, type RemoteRequestConfig, remoteRestService, sessionPath } from '../address.ts';
import { remoteRequestJson } from '../request.ts';
import { readSessionPage } from './list.ts';
import { isListableSessionRecord, normalizeCachedSession, sessionIdOf } from './rows.ts';

const MAX_SNAPSHOTS = 16;
const FRESH_MS = 30_000;
const RETRY_MS = 5000;
/** For the next page: a long list may take its time, for as long as it comes. */
const PAGE_MS = 8000;
const PAGE_ROWS = 100;
const MAX_PAGES = 100;
const MAX_ROWS = 10_000;
/** Once the engine has said how many there are, pages are asked for ahead: in turn, a long line allows some twenty. */
const PAGES_AHEAD = 8;

interface RemoteActivitySnapshot {
  rows?: CachedSession[];
  expiresAt: number;
  /** Raised by every change made from here: a refresh that began before it is out of date. */
  revision: number;
  flight?: Promise<CachedSession[]>;
}

function remoteActivitySnapshotKey(config: RemoteRequestConfig): string {
  const key = createHash('sha256').update(config.apiKey).digest('hex');
  return JSON.stringify([config.remoteUrl, remoteRestService(config), namedProfile(config) ?? 'default', key]);
}

export type RemoteSnapshots = ReturnType<typeof createRemoteSnapshots>;

/** The whole list of an engine's conversations, kept for a while, so that scrolling costs no trip over the line. */
export function createRemoteSnapshots(now = Date.now) {
  const snapshots = new Map<string, RemoteActivitySnapshot>();

  function snapshotOf(config: RemoteRequestConfig): RemoteActivitySnapshot {
    const key = remoteActivitySnapshotKey(config);
    const snapshot = snapshots.get(key) ?? { expiresAt: 0, revision: 0 };
    snapshots.set(key, snapshot);
    const [oldest] = snapshots.keys();
    if (snapshots.size > MAX_SNAPSHOTS && oldest) snapshots.delete(oldest);
    return snapshot;
  }

  async function refresh(snapshot: RemoteActivitySnapshot, config: RemoteRequestConfig): Promise<CachedSession[]> {
    const { revision } = snapshot;
    try {
      const rows = await readAllSessions(config);
      if (revision !== snapshot.revision) throw new RemoteError('list-changed');
      Object.assign(snapshot, { rows, expiresAt: now() + FRESH_MS });
      return rows;
    } catch (error) {
      if (!snapshot.rows) throw error;
      snapshot.expiresAt = now() + RETRY_MS;
      console.warn('[session-activity] remote refresh failed; keeping complete snapshot', (error as Error).message);
      return snapshot.rows;
    } finally {
      snapshot.flight = undefined;
    }
  }

  function change(config: RemoteRequestConfig, edit: (rows: CachedSession[]) => CachedSession[]): void {
    const snapshot = snapshots.get(remoteActivitySnapshotKey(config));
    if (!snapshot) return;
    Object.assign(snapshot, {
      rows: snapshot.rows && edit(snapshot.rows),
      expiresAt: 0,
      revision: snapshot.revision + 1,
    });
  }

  return {
    /** The newest first. All who ask during a refresh share it. */
    async remoteListCachedSessions(
      config: RemoteRequestConfig,
      limit = 50,
      offset = 0,
      { refresh: wanted = false } = {},
    ) {
      const snapshot = snapshotOf(config);
      if (wanted || !snapshot.rows || snapshot.expiresAt <= now()) snapshot.flight ??= refresh(snapshot, config);
      const rows = (await snapshot.flight) ?? snapshot.rows ?? [];
      const from = Math.max(0, offset);
      return rows.slice(from, from + Math.max(0, limit));
    },

    async remoteUpdateSessionTitle(config: RemoteRequestConfig, sessionId: string, title: string): Promise<void> {
      await remoteRequestJson(config, sessionPath(sessionId), { method: 'PATCH', body: { title } });
      change(config, (rows) => rows.map((row) => (row.id === sessionId ? { ...row, title } : row)));
    },

    /** Takes deleted conversations out at once, whatever becomes of the next refresh. */
    forgetSessions(config: RemoteRequestConfig, sessionIds: readonly string[]): void {
      const gone = new Set(sessionIds);
      change(config, (rows) => rows.filter((row) => !gone.has(row.id)));
    },
  };
}

/** In the order of creation, in which no row moves while the pages are read. */
async function readAllSessions(config: RemoteRequestConfig): Promise<CachedSession[]> {
  const done = new AbortController();
  const timer = setTimeout(() => done.abort(new RemoteError('timeout', { ms: PAGE_MS })), PAGE_MS);
  const pages = new Map<number, ReturnType<typeof readSessionPage>>();
  function pageAt(offset: number) {
    const query = { limit: PAGE_ROWS, offset, order: 'created' } as const;
    const page = pages.get(offset) ?? readSessionPage(config, query, { signal: done.signal });
    page.catch(() => {}); // One that was asked for ahead may never be needed.
    pages.set(offset, page);
    return page;
  }

  const seen = new Set<string>();
  const listed: CachedSession[] = [];
  try {
    for (let count = 0, offset = 0, read = 0; count < MAX_PAGES; count++) {
      const { rows, total } = await pageAt(offset);
      timer.refresh();
      const before = seen.size;
      for (const row of rows) {
        const id = sessionIdOf(row);
        if (!id || seen.has(id)) continue;
        seen.add(id);
        if (isListableSessionRecord(row)) listed.push(normalizeCachedSession(row));
      }
      if (rows.length > 0 && seen.size === before) throw new RemoteError('list-stuck');
      offset += Math.min(PAGE_ROWS, rows.length);
      read += rows.length;
      if (read > MAX_ROWS) throw new RemoteError('list-too-many-rows');
      if (rows.length === 0 || total === offset) return listed.sort(compareSessionActivity);

      const end = rows.length >= PAGE_ROWS ? Math.min(Number(total) || 0, offset + PAGES_AHEAD * PAGE_ROWS) : 0;
      for (let ahead = offset; ahead < end; ahead += PAGE_ROWS) void pageAt(ahead);
    }
    throw new RemoteError('list-too-many-pages');
  } finally {
    clearTimeout(timer);
    done.abort();
  }
}
