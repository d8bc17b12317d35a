import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { CachedSession } from '../../../shared/history/sessions.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { readAgain } from '../../read-again.ts';
import { refusalOf } from '../../refusal.ts';
import { type SessionManagementController, withChange } from '../../sessions/index.ts';
import { all, onWindowEvent, raise } from '../../window-events.ts';
import { type SidebarSessionRow, sameSessions, sidebarRow } from './rows.ts';

/** Without the record of background tasks no list is shown, since theirs would stand in it as conversations. */
export const TASKS_UNREADABLE = /background sidecar ownership$/;
/** Nothing can be read from the engine's store, however often one asks. */
export const STORE_RUINED = /history-ruined$/;

const PAGE_SIZE = 30;
const REFRESH_MS = 60_000;
/** Events of the window after which the list is out of date for certain. */
const CHANGES = ['ostrel-session-context-folder-changed', 'engine-line-back', 'voice-transcript-stored'] as const;
const THROTTLE_MS = 5_000;
/** When a conversation that answers is looked for, as long as the list lacks it: the engine stores it with its first prompt. */
const LOOKS_FOR_NEW_MS = [0, 300, 1_000, 2_500, 5_000, 10_000, 20_000];

interface RecentSessionsOptions {
  /** Nothing is read while the list can't be seen. */
  open: boolean;
  management: SessionManagementController;
  currentSessionId: string | null;
  loadingSessionIds: ReadonlySet<string>;
}

interface Loaded {
  /** Absent until the first answer. */
  sessions?: readonly SidebarSessionRow[];
  /** Nothing could be read: an empty list would look as if the conversations were gone. */
  failed?: boolean;
  reason?: string;
  hasMore: boolean;
}

/**
 * The conversations of one profile on one connection, page by page. Whoever uses it makes it anew for another profile
 * or connection (a `key`): what is still under way for the old one then changes nothing.
 */
export function useRecentSessions(options: RecentSessionsOptions) {
  const { open, management, currentSessionId, loadingSessionIds } = options;
  const { profile, source } = management.owner;
  const [loaded, setLoaded] = useState<Loaded>({ hasMore: false });
  const [attempt, setAttempt] = useState(0);
  const [loadingMore, setLoadingMore] = useState(false);
  const [now, setNow] = useState(Date.now);
  const refreshedAt = useRef(0);
  const syncs = useRef(0);
  const changes = useRef(0);
  const alive = useRef(true);
  const count = loaded.sessions?.length ?? 0;

  /** One row more than is shown tells whether there is another page. */
  const read = (offset: number, size: number) =>
    window.ostrelAPI.listCachedSessions(size + 1, offset, profile, 'sidebar');

  function show(reply: CachedSession[], size: number) {
    const sessions = reply.slice(0, size).map(sidebarRow);
    raise(
      'conversations:listed',
      reply.map(({ id }) => id),
    );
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
    try {
      await readWhole(latest);
    } catch (failure) {
      void readAgain(() => readWhole(latest), latest);
      throw failure;
    }
  });

  const readWhole = useEffectEvent(async (latest: () => boolean) => {
    const asked = rowsNow();
    const reply = await window.ostrelAPI.syncSessionCache(profile, 'sidebar', asked + 1);
    if (!latest()) return;
    const size = rowsNow();
    // An engine behind an address answers with its latest rows only, which would cut a list that has been scrolled
    // further. So would an answer for fewer rows than there are by now.
    const whole = source === 'remote' || size > asked ? await read(0, size) : reply;
    if (latest()) await management.followPins();
    if (!latest() || size !== rowsNow()) return;
    show(whole, size);
    setNow(Date.now());
  });

  const refresh = useEffectEvent((force = false) => {
    if (!force && Date.now() - refreshedAt.current < THROTTLE_MS) return;
    sync(() => alive.current).catch(() => {}); // The list stays as it is, and is soon read again.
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
    // An empty cache says nothing yet: the store may be long, or unreadable.
    if (reply?.length) show(reply, PAGE_SIZE);
    void management.followPins();
    await sync(current);
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads again.
  useEffect(() => {
    if (!open) return;
    let current = true;
    readFirstPage(() => current).catch((failure) => {
      // Of an engine elsewhere the main process knows why, and says it in the user's words.
      const said = refusalOf(failure);
      if (said.includes('root-locked')) return; // Quorvel is about to restart in another data root
      const isTold = source === 'remote' || source === 'ssh' || TASKS_UNREADABLE.test(said) || STORE_RUINED.test(said);
      const reason = isTold ? said : undefined;
      if (current) setLoaded((held) => (held.sessions?.length ? held : { hasMore: false, failed: true, reason }));
    });
    const tick = () => {
      if (document.hidden) return;
      setNow(Date.now());
      refresh();
    };
    const changed = () => refresh(true);
    const timer = setInterval(tick, REFRESH_MS);
    const off = all(
      onWindowEvent('focus', tick),
      onWindowEvent('visibilitychange', tick),
      ...CHANGES.map((name) => onWindowEvent(name, changed)),
    );
    return () => {
      current = false;
      clearInterval(timer);
      off();
    };
  }, [open, attempt]);

  const listed = new Set(loaded.sessions?.map(({ id }) => id));
  const unlisted = [...loadingSessionIds].filter((id) => !listed.has(id)).join();
  const isLookedFor = useEffectEvent((id: string | null) => id !== null && unlisted.split(',').includes(id));

  const wasCurrent = useRef(currentSessionId);
  useEffect(() => {
    const changed = wasCurrent.current !== currentSessionId;
    wasCurrent.current = currentSessionId;
    if (open && changed && !isLookedFor(currentSessionId)) refresh();
  }, [open, currentSessionId]);

  const wasLoading = useRef(loadingSessionIds);
  useEffect(() => {
    const finished = [...wasLoading.current].some((id) => !loadingSessionIds.has(id));
    wasLoading.current = loadingSessionIds;
    if (open && finished) refresh(true);
  }, [open, loadingSessionIds]);

  useEffect(() => {
    if (!open || !unlisted) return;
    let wanted = true;
    // One look after the other, since a later sync would drop the answer of an earlier one.
    void (async () => {
      for (const pause of LOOKS_FOR_NEW_MS) {
        await new Promise((resolve) => setTimeout(resolve, pause));
        if (wanted) await sync(() => alive.current).catch(() => {}); // The next look tries again.
      }
    })();
    return () => {
      wanted = false;
    };
  }, [open, unlisted]);

  useEffect(
    () =>
      management.onChange((change) => {
        // What is under way was read before the change.
        syncs.current += 1;
        changes.current += 1;
        setLoaded((held) => ({ ...held, sessions: held.sessions && withChange(held.sessions, change) }));
        if (open) refresh(true);
      }),
    [management, open],
  );

  async function loadMore() {
    if (!open || !loaded.hasMore || loadingMore) return;
    const before = changes.current;
    const reply = await whileBusy(setLoadingMore, () => read(count, PAGE_SIZE)).catch(() => undefined); // The next scroll tries again.
    if (!alive.current || !reply || before !== changes.current) return;
    setLoaded(({ sessions = [] }) => {
      const known = new Set(sessions.map(({ id }) => id));
      const more = reply.slice(0, PAGE_SIZE).filter(({ id }) => !known.has(id));
      return { sessions: [...sessions, ...more.map(sidebarRow)], hasMore: reply.length > PAGE_SIZE };
    });
  }

  function retry() {
    setLoaded({ hasMore: false });
    setAttempt(attempt + 1);
  }

  return { ...loaded, loadingMore, loadMore, retry, now };
}
