/*
 * Draws the sidebar's conversation list. Rows loaded by useRecentSessions are joined with pinned
 * ones, split into pinned, project and chat groups, and shown under headings whose folding comes
 * from useOpenSections. An empty element after the last section is watched, and its coming near
 * the visible area loads the next page. Until there are rows, an outline or nothing stands in; a
 * failure replaces the list with an alert and a retry button. The hooks run ahead of those early
 * returns, because React needs them in the same order on each render.
 */
import { memo, type RefObject, useEffect, useEffectEvent, useMemo, useRef } from 'react';
import { SSH_HISTORY_UNAVAILABLE } from '../../../shared/engine/remote-failure.ts';
import { sessionActivityTime } from '../../../shared/history/sessions.ts';
import type { Mark } from '../../chat/index.ts';
import { useI18n } from '../../i18n/index.ts';
import type { SessionManagementController } from '../../sessions/index.ts';
import { useStore } from '../../store.ts';
import { Button, Icon, Spinner, walkWithArrows } from '../../ui/index.ts';
import { type SectionName, useOpenSections } from './open-sections.ts';
import { groupSessionsByWorkspace, type SidebarSessionRow, withPinnedRows } from './rows.ts';
import { SessionRow } from './session-row.tsx';
import { sidebarTime } from './time.ts';
import { STORE_RUINED, TASKS_UNREADABLE, useRecentSessions } from './use-recent-sessions.ts';

/**
 * Arrow keys walk over the headings, folders and other plain buttons, and pass by those with the
 * class icon-btn.
 */
const STOPS = 'button:not(.icon-btn)';
/** How near the end the next page is read. */
const SCROLL_MARGIN = '180px';

export interface RecentSessionsProps {
  open: boolean;
  management: SessionManagementController;
  currentSessionId: string | null;
  /** The window shows the current conversation; on a page, none is marked. */
  inChat: boolean;
  /**
   * Not used in the drawing below; it reaches useRecentSessions, which is handed the whole props
   * object.
   */
  loadingSessionIds: ReadonlySet<string>;
  marks: ReadonlyMap<string, Mark>;
  /**
   * The row with this id is marked 'running', whatever `marks` holds for it.
   */
  resumingSessionId: string | null;
  onSelect(sessionId: string, row: SidebarSessionRow): void;
  scrollRoot: RefObject<HTMLElement | null>;
}

/** The recent conversations of the sidebar. Needs a `key` that changes with the profile and the connection. */
export const RecentSessions = memo(function RecentSessions(props: RecentSessionsProps) {
  const { open, management, currentSessionId, inChat, marks, resumingSessionId, onSelect, scrollRoot } = props;
  const { t, locale } = useI18n();
  const { sessions, failed, reason, hasMore, loadingMore, loadMore, retry, now } = useRecentSessions(props);
  const sections = useOpenSections();
  const pinnedIds = useStore(management.pins);
  const pinnedRows = useStore(management, (view) => view.pinnedRows);
  const all = useMemo(() => withPinnedRows(sessions ?? [], pinnedRows, pinnedIds), [sessions, pinnedRows, pinnedIds]);
  const groups = useMemo(() => groupSessionsByWorkspace(all, pinnedIds), [all, pinnedIds]);
  // The keys are the row objects, not their ids. The lookup while drawing works because joining
  // and grouping pass the same objects on; a step that copied rows would lose their times.
  const times = useMemo(() => {
    const latest = Math.max(now, Date.now()); // `now` may be older than what was just pinned
    return new Map(all.map((row) => [row, sidebarTime(sessionActivityTime(row), latest, locale, t('chat.justNow'))]));
  }, [all, now, locale, t]);
  const end = useRef<HTMLDivElement>(null);
  // With projects and chats both folded, a new page would add nothing visible there and the end
  // would stay in sight, so pages would load one after another.
  const paging = open && hasMore && (sections.open.projects || sections.open.chats);

  // As an effect event it calls the latest loadMore, without a changed loadMore having to set up
  // the observer again.
  const nearEnd = useEffectEvent(() => loadMore());
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new page asks again whether the list is long enough.
  useEffect(() => {
    // The end element is missing while the outline or the alert is shown. Since `sessions` is a
    // dependency, the effect runs again once the rows arrive.
    if (!paging || !end.current) return;
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && nearEnd(), {
      root: scrollRoot.current,
      rootMargin: `0px 0px ${SCROLL_MARGIN} 0px`,
    });
    // A new observer reports once right after it starts, even without scrolling. Thus a page too
    // short to push the end out of reach leads straight to the next one.
    observer.observe(end.current);
    return () => observer.disconnect();
  }, [paging, sessions, scrollRoot]);

  // A closed sidebar with nothing loaded draws nothing. Once there are rows, closing only sets
  // `hidden` further down, so the list stays mounted.
  if (!sessions && !open) return null;
  if (failed) {
    const isRuined = reason !== undefined && STORE_RUINED.test(reason);
    // The first match wins: a ruined store, then missing SSH history, then unreadable tasks. Any
    // other reason is shown as it came.
    const advice = () => {
      if (isRuined) return t('errors.ruinedStore.text');
      if (reason === SSH_HISTORY_UNAVAILABLE) return t('remote.sshHistoryUnavailable');
      return reason && TASKS_UNREADABLE.test(reason) ? t('navigation.sideAnswersUnreadable') : reason;
    };
    return (
      <div className="unreadable" role="alert">
        <p>{t(isRuined ? 'errors.ruinedStore.title' : 'navigation.chatsUnreadable')}</p>
        {reason && <p className="note">{advice()}</p>}
        <Button size="small" onClick={retry}>
          {t('common.retry')}
        </Button>
      </div>
    );
  }
  // Comes after the failure check, so a first read that failed shows its alert and not an endless
  // outline.
  if (!sessions) return <Outline />;

  const heading = (section: SectionName, label: string) => (
    <button
      type="button"
      className="label"
      aria-expanded={sections.open[section]}
      onClick={() => sections.toggleSection(section)}
    >
      {label}
      <Icon name="next" size={12} className="turn" />
    </button>
  );
  // An empty list gives `false`, which React draws as nothing, so no bare `ul` is left behind.
  const rows = (list: SidebarSessionRow[], inProject = false) =>
    list.length > 0 && (
      <ul>
        {list.map((row, index) => {
          // The current row stays a Tab stop even when a page is shown and `inChat` keeps it from
          // being marked active. The first row of a list is a stop too, except inside a project,
          // where the first folder button serves.
          const current = row.id === currentSessionId;
          return (
            <SessionRow
              key={row.id}
              row={row}
              management={management}
              time={times.get(row) ?? undefined}
              mark={row.id === resumingSessionId ? 'running' : marks.get(row.id)}
              active={inChat && current}
              tabStop={current || (index === 0 && !inProject)}
              onSelect={onSelect}
            />
          );
        })}
      </ul>
    );

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys only move between the buttons inside.
    <div className="recent" hidden={!open} onKeyDown={(event) => walkWithArrows(event, STOPS)}>
      {groups.pinned.length > 0 && (
        <section>
          {heading('pinned', t('navigation.pinned'))}
          {sections.open.pinned && rows(groups.pinned)}
        </section>
      )}
      {groups.projects.length > 0 && (
        <section>
          {heading('projects', t('navigation.projects'))}
          {sections.open.projects &&
            groups.projects.map(({ path, name, sessions: inFolder }, index) => {
              // Closed folders are what is remembered, so a project seen for the first time starts
              // unfolded.
              const unfolded = !sections.closedFolders.has(path);
              return (
                <div key={path} className="project">
                  <button
                    type="button"
                    className="row"
                    data-tip={path}
                    tabIndex={index === 0 ? 0 : -1}
                    aria-expanded={unfolded}
                    onClick={() => sections.toggleFolder(path)}
                  >
                    <Icon name="folder" />
                    <span className="fill cut" dir="auto">
                      {name}
                    </span>
                    <Icon name="next" size={12} className="turn on-hover" />
                  </button>
                  {unfolded && rows(inFolder, true)}
                </div>
              );
            })}
        </section>
      )}
      <section>
        {heading('chats', t('navigation.chats'))}
        {sections.open.chats && groups.chats.length === 0 && <p className="none">{t('navigation.noChats')}</p>}
        {sections.open.chats && rows(groups.chats)}
      </section>
      <div ref={end} />
      <p className="none" role="status">
        {loadingMore && (
          <>
            <Spinner /> {t('common.loadingShort')}
          </>
        )}
      </p>
    </div>
  );
});

/** The shape of the list. Stays unseen for a moment, since the first answer is nearly always there before. */
function Outline() {
  // The widths double as React keys, so each must differ from the others.
  return (
    <div className="outline" aria-hidden="true">
      {['62%', '84%', '48%', '74%', '56%'].map((width) => (
        <span key={width} className="skeleton" style={{ inlineSize: width }} />
      ))}
    </div>
  );
}
