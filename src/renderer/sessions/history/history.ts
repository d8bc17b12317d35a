/*
 * Keeps the state of the history in one store and joins the parts that change it: the list, the
 * search, the ownership of rows and the selection. Every write goes through `change`, which prunes
 * the selection and asks for the ownership of rows that are new. `show` starts the reads, the
 * regular refresh and the listening, and the function it returns has to be called to end them.
 * Changes made through the management come in by `applyChange`, which corrects the rows at once
 * and then reads them again.
 */
import { createLatest } from '../../latest.ts';
import { createStore, withChanges } from '../../store.ts';
import { deletionOwnership, sessionDeletionNeedsUpgrade, UNKNOWN_OWNERSHIP } from '../deletion/ownership.ts';
import { type SessionManagementChange, withChange } from '../management/changes.ts';
import type { SessionManagementController } from '../management/controller.ts';
import { createListing } from './listing.ts';
import { createReads } from './reads.ts';
import { createSearching } from './searching.ts';
import { deletionOfSelection, pruned, withAllChatsToggled, withToggled } from './selection.ts';
import type { SourceFilter } from './sources.ts';
import { displayed, FIRST_PAGE, type HistoryState, INITIAL_STATE, type OwnershipFilter, PAGE_SIZE } from './state.ts';

const SESSIONS_REFRESH_MS = 30_000;

export type History = ReturnType<typeof createHistory>;

/** The history of one profile on one connection. It outlives its dialog, but reads only while that is shown. */
export function createHistory(management: SessionManagementController) {
  const { profile } = management.owner;
  const store = createStore(INITIAL_STATE);
  const { get } = store;
  const reads = createReads(management.owner);
  const { loadSessions, refreshSessions, loadMore, stopReading } = createListing({ get, change }, reads);
  const { search, showMoreHits } = createSearching({ get, change }, reads);
  // Counted apart from the reads of the list and the search, so that neither makes an ownership
  // answer stale.
  const ownershipReads = createLatest();

  /** Every change passes here, so that ownership and selection always belong to the rows in view. */
  function change(changes: Partial<HistoryState>): void {
    const before = displayed(get());
    const next = withChanges(get(), changes);
    const now = displayed(next);
    // The same array means the same rows and spares the comparison. Otherwise only additions
    // matter: from a, b to a, b, c needs a check, from a, b to a does not.
    const known = now === before ? undefined : new Set(before.map(({ id }) => id));
    const hasNewRows = known !== undefined && now.some(({ id }) => !known.has(id));
    // `checking` is set in the same write as the new rows. Pruning waits while it is true, so
    // ticks aren't lost just because an owner isn't known yet.
    const checked = withChanges(next, { checking: next.checking || hasNewRows });
    store.set(withChanges(checked, { selection: pruned(checked) }));
    // Comes after the write, because `readOwnership` takes its ids from the store.
    if (hasNewRows) void readOwnership();
  }

  // A failure counts as an answer: no owner is known, so nothing can be selected, and
  // `upgradeRequired` tells whether an upgrade would help.
  async function readOwnership(): Promise<void> {
    const isNewest = ownershipReads.begin();
    const ids = [...new Set(displayed(get()).map(({ id }) => id))];
    const answer = await window.ostrelAPI.getSessionDeletionOwnership(ids, profile).then(
      (rows) => ({ ownership: deletionOwnership(ids, rows), upgradeRequired: false }),
      (failure) => ({ ownership: UNKNOWN_OWNERSHIP, upgradeRequired: sessionDeletionNeedsUpgrade(failure) }),
    );
    // An overtaken answer may lack the newest rows, so it is dropped and `checking` stays true for
    // the later one. This write is also where waiting ticks are pruned.
    if (isNewest()) change({ ...answer, checking: false });
  }

  function doubtOwnership(): void {
    change({ checking: true });
    void readOwnership();
  }

  function applyChange(done: SessionManagementChange): void {
    // The limit below is worked out from what is left: with pages of 50, 90 rows give 100, and no
    // rows still give 50.
    const rows = withChange(get().rows, done);
    // Deleted rows are made up for to the end of a page, not by the thousand.
    const limit = Math.max(1, Math.ceil(rows.length / PAGE_SIZE)) * PAGE_SIZE;
    change({ rows, limit, hits: withChange(get().hits, done) });
    // A move changes the owner of a row that is already known, which `change` alone wouldn't
    // notice.
    if (done.kind === 'folder') doubtOwnership();
    // Reads under way would bring the old rows back.
    search(undefined, { quietly: true });
    void loadSessions();
  }

  /** The dialog is shown until the returned function is called. */
  function show(): () => void {
    // Ownership is asked for along with the rows, since a row may join a project without being
    // new.
    const lookAgain = (read: () => Promise<void>) => {
      void read().then(management.followPins);
      void readOwnership();
    };
    const refresh = () => lookAgain(refreshSessions);
    lookAgain(loadSessions);
    // A query kept from the last time is run again while its old hits stay in view.
    search(undefined, { quietly: true });
    const timer = setInterval(refresh, SESSIONS_REFRESH_MS);
    const stopHearing = management.onChange(applyChange);
    window.addEventListener('focus', refresh);
    // Rows, query and selection stay in the store for the next time; an open deletion request does
    // not.
    return () => {
      clearInterval(timer);
      stopReading();
      stopHearing();
      window.removeEventListener('focus', refresh);
      change({ deletion: undefined });
      management.dismiss();
    };
  }

  return {
    management,
    /** How far down its user was when the dialog closed. */
    place: 0,
    get,
    subscribe: store.subscribe,
    show,
    loadSessions,
    loadMore,
    updateSearchQuery: (text: string) => search(text),
    // Wrapped, so that the event of a click can't be taken for the query.
    searchAgain: () => search(),
    showMoreHits,
    changeSourceFilter(source: SourceFilter): void {
      if (source === get().source) return;
      // The hits are emptied as well, since they belong to the source that is being left.
      change({ ...FIRST_PAGE, source, hits: [] });
      void loadSessions();
      search();
    },
    changeOwnershipFilter: (ownershipFilter: OwnershipFilter, project = '') => change({ ownershipFilter, project }),
    toggleSelectionMode(): void {
      management.dismiss();
      change({ selection: get().selection ? undefined : new Map() });
    },
    toggleSessionSelected: (id: string, throughout?: boolean) =>
      change({ selection: withToggled(get(), id, throughout) }),
    toggleVisibleSelection: () => change({ selection: withAllChatsToggled(get()) }),
    // A request that is already open is kept, so asking twice doesn't change what is about to be
    // deleted.
    requestDelete: () => change({ deletion: get().deletion ?? deletionOfSelection(get(), profile) }),
    closeDeletion: () => change({ deletion: undefined }),
    // When the outcome isn't known, rows may be gone, so the list and the hits are read again
    // besides their ownership.
    reconcileDeletionScope(resultUnknown = false): void {
      doubtOwnership();
      if (!resultUnknown) return;
      void loadSessions();
      search();
    },
  };
}
