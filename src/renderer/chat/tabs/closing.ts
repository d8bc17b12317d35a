/*
 * Decides whether tabs close at once or a question stands first. A request is reviewed; if nothing
 * would be lost the tabs go, else the review is put into the shared state as the question, and
 * confirming it reviews the same ids again before anything closes. A batch first works out its ids
 * and then takes the same path. While `stopping` is set in the state, new requests and cancelling
 * are ignored.
 */
import { t } from '../../i18n/index.ts';
import { toast } from '../../ui/index.ts';
import { type BatchCloseMode, batchCloseTargets, type FinishedHistory } from '../runs/index.ts';
import { asksFirst, reviewClose } from './close-review.ts';
import type { createLeaving } from './leaving.ts';
import type { TabsState } from './state.ts';
import type { ChatTabsDeps, CloseReview } from './types.ts';

/** Closing tabs as the user asks for it: whatever would be lost or left running is asked about first. */
export function createClosing(
  state: TabsState,
  deps: Pick<ChatTabsDeps, 'historyConnection'>,
  { decideClose, closeViews }: ReturnType<typeof createLeaving>,
) {
  const review = (ids: readonly string[], batch: BatchCloseMode | undefined, revised: boolean) =>
    reviewClose(state, decideClose, { ids, batch, revised });

  async function close(ids: readonly string[]): Promise<void> {
    // An empty list ends here without a toast, as when all the tabs had gone by the time of the
    // review.
    if (ids.length === 0) return;
    const told = ids.length > 1 ? t('sessions.tabsClosed', undefined, { count: ids.length }) : t('sessions.tabClosed');
    toast(told, { id: 'tabs-closed', tone: 'ok', durationMs: 2000 });
    // The toast is already up, because this may wait until a neighbour's history has been read.
    await closeViews(ids);
  }

  async function requestClose(ids: readonly string[], batch?: BatchCloseMode): Promise<void> {
    if (state.view().stopping) return;
    const closeReview = review(ids, batch, false);
    if (asksFirst(closeReview)) state.change({ closeReview });
    else await close(closeReview.ids);
  }

  /** The tabs may have changed while the question stood. Then it is put once more, but never a third time. */
  async function confirmClose(shown: CloseReview, stop: boolean): Promise<void> {
    // Marked as revised, so that if this review becomes the next question, confirming it skips
    // both comparisons below.
    const now = review(shown.ids, shown.batch, true);
    // If the tabs changed but would now lose nothing, there is nothing left to ask and closing
    // goes on.
    if (!shown.revised && shown.revision !== now.revision && asksFirst(now)) return state.change({ closeReview: now });
    if (stop && now.running > 0) {
      // Taken before the stop, since the end of the answer may change these marks while it is
      // awaited.
      const unseen = new Map(now.ids.map((id) => [id, state.find(id)?.unseen]));
      await stopWork(now);
      // Whoever stopped an answer knows how it ended.
      for (const [id, before] of unseen) state.patch(id, { unseen: before });
      const after = review(shown.ids, undefined, true);
      // Only content is compared, because a stop that works empties the running part and would
      // make the full revision differ. With a draft begun during the stop, `drafts` goes from 0 to
      // 1 and the question returns.
      const hasNewContent = after.contentRevision !== now.contentRevision && asksFirst({ ...after, running: 0 });
      if (!shown.revised && hasNewContent) return state.change({ closeReview: after });
    }
    state.change({ closeReview: null });
    // Tabs that went away during the stop are left out, so the toast counts only those still
    // there.
    await close(now.ids.filter(state.find));
  }

  async function stopWork({ stop }: CloseReview): Promise<void> {
    state.change({ stopping: true });
    // A missing stop gives undefined and a rejected one false. Both end in the warning, and the
    // caller still goes on to close.
    const confirmed = await stop?.().catch(() => false); // Told below, like a stop without an answer.
    state.change({ stopping: false });
    if (confirmed !== true) toast(t('sessions.tabStopUnconfirmed'), { tone: 'warn' });
  }

  const batchTargets = (mode: BatchCloseMode, anchor: string, finished?: FinishedHistory) =>
    batchCloseTargets(state.view().runs, anchor, mode, decideClose, finished);

  /** The tabs whose conversation has ended for good. Only this machine's store can say so. */
  async function readBatchFinishedHistory(anchor: string): Promise<FinishedHistory> {
    // Kept for the comparison at the end: the getter must return the same object while the
    // connection stands, or the proofs are dropped.
    const connection = deps.historyConnection();
    const candidates = connection.mode === 'local' ? batchTargets('all', anchor) : [];
    const proofs = await Promise.all(
      candidates.map(async ({ runId, profile, sessionId }) => {
        // In doubt a conversation isn't finished.
        const ended = sessionId && (await window.ostrelAPI.isFinishedHistory(sessionId, profile).catch(() => false));
        // A tab gives one pair or none, so `flat` below yields just the entries for the map.
        // Without a session id the store isn't asked.
        return ended ? [[runId, { profile, sessionId }] as const] : [];
      }),
    );
    return new Map(connection === deps.historyConnection() ? proofs.flat() : []);
  }

  async function closeBatch(mode: BatchCloseMode, anchor: string): Promise<void> {
    const finished = mode === 'ended' ? await readBatchFinishedHistory(anchor) : undefined;
    // The targets are worked out after the wait for the store, so tabs opened or closed meanwhile
    // are taken into account.
    await requestClose(
      batchTargets(mode, anchor, finished).map((run) => run.runId),
      mode,
    );
  }

  return {
    closeTab: (runId: string) => requestClose([runId]),
    closeBatch,
    batchTargets,
    readBatchFinishedHistory,
    confirmClose,
    cancelClose(): void {
      // During a stop the question has to stay, since the confirmation under way will clear or
      // replace it.
      if (!state.view().stopping) state.change({ closeReview: null });
    },
  };
}
