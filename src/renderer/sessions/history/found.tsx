/*
 * Chooses what stands under the search field from the state of the history: a spinner, a failure
 * with a retry, a notice that there is nothing, or the rows. `Found` tests these in that order and
 * hands its props on, so the parts below read one and the same state. Rows pass the ownership
 * filter before they are drawn or counted, and that count also tells where the focus goes when
 * more hits arrive. Clicks call methods of `history`, whose changed state brings about the next
 * drawing.
 */
import { type MouseEvent, useDeferredValue } from 'react';
import { type CachedSession, sessionActivityTime, sessionSourceGroup } from '../../../shared/history/sessions.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, Empty, LoadFailure, moveFocus, Spinner } from '../../ui/index.ts';
import type { HistoryPartProps } from './controls.tsx';
import { type RowProps, SearchHit, SessionCard } from './rows.tsx';
import { isPending } from './selection.ts';
import { sourceLabel } from './sources.ts';
import { displayed, isSearching, matchesOwnership } from './state.ts';
import { formatTime, groupSessions } from './times.ts';

interface FoundProps extends HistoryPartProps {
  /**
   * With null, no row is drawn as active.
   */
  currentSessionId: string | null;
  onOpen(id: string): void;
}

/** The conversations in view, or why there are none. */
export function Found(props: FoundProps) {
  const { history, state } = props;
  const { t } = useI18n();
  const searching = isSearching(state);
  const status = searching ? state.search : state.list;
  const all = displayed(state);
  // `all` is taken before the ownership filter and `count` after it. When `all` has rows and
  // `count` is 0, the filter hides them, which calls for another notice than an empty history.
  const count = all.filter(({ id }) => matchesOwnership(state, id)).length;

  /** On to the first of them: the button may be gone by then. */
  async function showMoreHits({ currentTarget }: MouseEvent<HTMLElement>) {
    // Looked up before the wait, because `currentTarget` holds only while the event is being
    // handled and the button may be gone later.
    const list = currentTarget.closest('.found');
    await history.showMoreHits();
    // The frame gives React time to draw the new hits. `count` still comes from the drawing that
    // was clicked: with 20 hits in view, index 20 is the first new one.
    requestAnimationFrame(() => moveFocus(list?.querySelectorAll<HTMLElement>('li .hit, li .check')[count]));
  }

  // Has to come before the test for no rows, or a search under way would be shown as one without
  // matches. A quiet search and a request for more hits leave `search` as it is, so the hits stay
  // in view meanwhile.
  if (status === 'loading') {
    return (
      <div className="empty">
        <Spinner label={t('common.loadingShort')} />
      </div>
    );
  }
  // A failed search empties the hits, and a list fails only when it has no rows, so this too must
  // precede the notice that there is nothing.
  if (status === 'failed') {
    return (
      <LoadFailure onRetry={searching ? history.searchAgain : history.loadSessions}>
        {t(searching ? 'sessions.searchFailed' : 'navigation.chatsUnreadable')}
      </LoadFailure>
    );
  }
  if (all.length === 0) return <Nothing {...props} />;
  return (
    <>
      {searching && (
        <h3 aria-live="polite">
          {t('sessions.historySearchResults', { count: state.moreHits === 'none' ? count : `${count}+` })}
        </h3>
      )}
      {count > 0 && <Rows {...props} />}
      {count === 0 && isPending(state) && <p className="empty">{t('sessions.ownership.checking')}</p>}
      {count === 0 && !isPending(state) && (
        <Empty icon="filter" title={t('sessions.ownership.empty')}>
          <Button onClick={() => history.changeOwnershipFilter('all')}>{t('sessions.ownership.reset')}</Button>
        </Empty>
      )}
      {!searching && <More {...props} count={count} />}
      {searching && state.moreHits !== 'none' && (
        <div className="row still more">
          <span className="fill" />
          <Button size="small" busy={state.moreHits === 'loading'} onClick={showMoreHits}>
            {t('common.showMore')}
          </Button>
        </div>
      )}
    </>
  );
}

function Nothing({ history, state }: FoundProps) {
  const { t } = useI18n();
  if (isSearching(state)) {
    return (
      <Empty icon="search" title={t('sessions.historyNoMatches')}>
        <Button
          onClick={({ currentTarget }) => {
            // The focus moves first, since clearing the query takes this notice away together with
            // the button that has the focus.
            currentTarget.closest('.dialog')?.querySelector('input')?.focus();
            history.updateSearchQuery('');
          }}
        >
          {t('sessions.clearHistorySearch')}
        </Button>
      </Empty>
    );
  }
  // Another source may be empty while the common history is not, so that case offers the way back.
  return state.source === 'history' ? (
    <Empty icon="chat" title={t('sessions.empty')}>
      {t('sessions.emptyHint')}
    </Empty>
  ) : (
    <Empty icon="chat" title={t('sessions.historyEmptySource')}>
      <Button onClick={() => history.changeSourceFilter('history')}>{t('sessions.showCommonHistory')}</Button>
    </Empty>
  );
}

function Rows({ history, state, projects, currentSessionId, onOpen }: FoundProps) {
  const { t, locale } = useI18n();
  const inView = ({ id }: { id: string }) => matchesOwnership(state, id);
  // Every row changes its shape with the mode, which may take more than a frame.
  const selecting = useDeferredValue(state.selection !== undefined);
  // One row takes the tab stop, and it must be one that passes the filter, or the Tab key would
  // find no check in the list.
  const first = displayed(state).find(inView)?.id;

  // No entry means not verified: `ownerKind` stays absent, which disables the row's check. An
  // empty folder list is a verified answer and means a chat.
  function ownerOf(id: string): Pick<RowProps, 'ownerKind' | 'ownerLabel'> {
    const folders = state.ownership.get(id)?.projectFolders;
    if (!folders) return { ownerLabel: state.checking ? '' : t('sessions.ownership.unknown') };
    if (folders.length === 0) return { ownerKind: 'chat', ownerLabel: t('sessions.ownership.chatLabel') };
    const names = folders.map((folder) => projects.get(folder)).join(t('sessions.projectSeparator'));
    return { ownerKind: 'project', ownerLabel: t('sessions.ownership.projectLabel', { projects: names }) };
  }
  /** A chat of the user's own says nothing more; others stand among them, and say where they came from. */
  function placeOf(row: CachedSession): string {
    const { ownerKind, ownerLabel } = ownerOf(row.id);
    if (sessionSourceGroup(row) === 'desktop') return ownerLabel;
    // A chat from elsewhere shows its source alone, and a project's conversation shows "owner ·
    // source". The filter drops the blank label of a row still being checked, so that no separator
    // stands in front.
    return [ownerKind === 'chat' ? '' : ownerLabel, t(sourceLabel(row))].filter(Boolean).join(' · ');
  }
  // `selected` must stay undefined outside the mode, as `Row` picks its shape by that. When the
  // mode has just ended, the deferred flag may still be true with the selection gone, and `===
  // true` then gives false instead of undefined.
  const rowProps = (id: string): RowProps => ({
    history,
    id,
    active: id === currentSessionId,
    tabStop: id === first,
    selected: selecting ? state.selection?.has(id) === true : undefined,
    onOpen,
    ...ownerOf(id),
  });

  // Hits keep the order in which the search gave them and aren't grouped by period.
  if (isSearching(state)) {
    return (
      <ul>
        {state.hits.filter(inView).map((hit) => (
          <SearchHit key={hit.id} {...rowProps(hit.id)} hit={hit} />
        ))}
      </ul>
    );
  }
  // The periods are reckoned from the time of this drawing. `ownerLabel` has to follow the spread
  // of `rowProps`, or the plain owner would replace the label with the source.
  return groupSessions(state.rows.filter(inView), new Date()).map(([period, rows]) => (
    <section key={period}>
      <h3>{t(`sessions.${period}`)}</h3>
      <ul>
        {rows.map((row) => (
          <SessionCard
            key={row.id}
            {...rowProps(row.id)}
            ownerLabel={placeOf(row)}
            title={row.title || t('sessions.newConversation')}
            time={formatTime(sessionActivityTime(row), period, locale)}
          />
        ))}
      </ul>
    </section>
  ));
}

/**
 * `count` is what passes the ownership filter, while `hasMore` speaks of the list as read, so
 * there may be more to load even at a count of 0.
 */
function More({ history, state, count }: FoundProps & { count: number }) {
  const { t } = useI18n();
  const { source } = history.management.owner;
  const more = source === 'remote' || source === 'ssh' ? 'sessions.remoteHistoryScope' : 'sessions.historyLoadedMore';
  // A failed page leaves `hasMore` as it was. The button therefore stays beside the banner, and
  // pressing it tries the same page again.
  const loading = state.nextPage === 'loading';
  return (
    <>
      <div className="row still more">
        <span className="fill note faint" role="status">
          {t(state.hasMore ? more : 'sessions.historyLoaded', { count })}
        </span>
        {state.hasMore && (
          <Button size="small" busy={loading} onClick={history.loadMore}>
            {t(loading ? 'sessions.loadingMore' : 'sessions.loadMore')}
          </Button>
        )}
      </div>
      {state.nextPage === 'failed' && <Banner tone="bad">{t('sessions.loadMoreFailed')}</Banner>}
    </>
  );
}
