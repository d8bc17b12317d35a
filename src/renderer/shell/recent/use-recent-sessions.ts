import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import type { CachedSession } from '../../../shared/history/sessions.ts';
import { type SidebarSessionRow, sameSessions, sidebarRow } from './rows.ts';

const PAGE_SIZE = 30;
const REFRESH_MS = 60_000;
const THROTTLE_MS = 5_000;

export interface RecentSessionsOptions {
  /** Nothing is read while the list can't be seen. */
  open: boolean;
  profile: string;
  source: ConnectionMode | undefined;
  currentSessionId: string | null;
  loadingSessionIds: ReadonlySet<string>;
}

interface Loaded {
  /** Absent until the first answer. */
  sessions?: readonly SidebarSessionRow[];
  /** Nothing could be read: an empty list would look as if the conversations were gone. */
  failed?: boolean;
  hasMore: boolean;
}

/**
 * The conversations of one profile on one connection, page by page. Whoever uses it makes it anew for another profile
 * or connection (a `key`): what is still under way for the old one then changes nothing.
 */
export function useRecentSessions(options: RecentSessionsOptions) {
  const { open, profile, source, currentSessionId, loadingSessionIds } = options;
  const [loaded, setLoaded] = useState<Loaded>({ hasMore: false });
  const [attempt, setAttempt] = useState(0);
  const [loadingMore, setLoadingMore] = useState(false);
  const [now, setNow] = useState(Date.now);
  const refreshedAt = useRef(0);
  const syncs = useRef(0);
  const alive = useRef(true);
  const count = loaded.sessions?.length ?? 0;

  /** One row more than is shown tells whether there is another page. */
  const read = (offset: number, size: number) =>
    window.ostrelAPI.listCachedSessions(size + 1, offset, profile, 'sidebar');

  function show(reply: CachedSession[], size: number) {
    const sessions = reply.slice(0, size).map(sidebarRow);
    setLoaded((held) => ({
      sessions: held.sessions && sameSessions(held.sessions, sessions) ? held.sessions : sessions,
      hasMore: reply.length > size,
    }));
  }

  const rowsNow = useEffectEvent(() => Math.max(PAGE_SIZE, count));

  const sync = useEffectEvent(async (current: () => boolean) => {
    refreshedAt.current = Date.now();
    const number = ++syncs.current;
    const latest = () => current() && number === syncs.current;
    const asked = rowsNow();
    const reply = await window.ostrelAPI.syncSessionCache(profile, 'sidebar', asked + 1);
    if (!latest()) return;
    const size = rowsNow();
    // Remote engines answer with their latest rows only, which would cut a list that has been scrolled further. So would
    // an answer for fewer rows than there are by now.
    const whole = source === 'remote' || source === 'ssh' || size > asked ? await read(0, size) : reply;
    if (!latest() || size !== rowsNow()) return;
    show(whole, size);
    setNow(Date.now());
  });

  const refresh = useEffectEvent((force = false) => {
    if (!force && Date.now() - refreshedAt.current < THROTTLE_MS) return;
    sync(() => alive.current).catch(() => {}); // The list stays as it is; the next reason to refresh tries again.
  });

  useEffect(() => {
    alive.current = true;
    return () => {
      alive.current = false;
    };
  }, []);

  const readFirstPage = useEffectEvent(async (current: () => boolean) => {
    const reply = await read(0, PAGE_SIZE).catch(() => undefined); // The synchronised list follows at once.
    if (!current()) return;
    if (reply) show(reply, PAGE_SIZE);
    await sync(current);
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads again.
  useEffect(() => {
    if (!open) return;
    let current = true;
    readFirstPage(() => current).catch(
      () => current && setLoaded((held) => (held.sessions?.length ? held : { hasMore: false, failed: true })),
    );
    const tick = () => {
      setNow(Date.now());
      refresh();
    };
    const folderChanged = () => refresh(true);
    const timer = setInterval(tick, REFRESH_MS);
    window.addEventListener('focus', tick);
    window.addEventListener('ostrel-session-context-folder-changed', folderChanged);
    return () => {
      current = false;
      clearInterval(timer);
      window.removeEventListener('focus', tick);
      window.removeEventListener('ostrel-session-context-folder-changed', folderChanged);
    };
  }, [open, attempt]);

  const wasCurrent = useRef(currentSessionId);
  useEffect(() => {
    const changed = wasCurrent.current !== currentSessionId;
    wasCurrent.current = currentSessionId;
    if (open && changed) refresh();
  }, [open, currentSessionId]);

  const wasLoading = useRef(loadingSessionIds);
  useEffect(() => {
    const finished = [...wasLoading.current].some((id) => !loadingSessionIds.has(id));
    wasLoading.current = loadingSessionIds;
    if (open && finished) refresh(true);
  }, [open, loadingSessionIds]);

  async function loadMore() {
    if (!open || !loaded.hasMore || loadingMore) return;
    setLoadingMore(true);
    const reply = await read(count, PAGE_SIZE).catch(() => undefined); // The next scroll tries again.
    if (!alive.current) return;
    setLoadingMore(false);
    if (!reply) return;
    setLoaded(({ sessions = [] }) => {
      const known = new Set(sessions.map(({ id }) => id));
      const more = reply.slice(0, PAGE_SIZE).filter(({ id }) => !known.has(id));
      return { sessions: [...sessions, ...more.map(sidebarRow)], hasMore: reply.length > PAGE_SIZE };
    });
  }

  function readAgain() {
    setLoaded({ hasMore: false });
    setAttempt(attempt + 1);
  }

  return { ...loaded, loadingMore, loadMore, readAgain, now };
}
