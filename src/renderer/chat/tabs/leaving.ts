import { t } from '../../i18n/index.ts';
import { type DraftSnapshot, hasContent, hasOwnContent } from '../drafts/index.ts';
import {
  type ChatRun,
  ChatRunActivity,
  isSameEngine,
  isScratchRun,
  nextRunAfterClose,
  type TabCloseDecision,
  tabCloseDecision,
} from '../runs/index.ts';
import { firstWords, runLabel, runTitle } from './labels.ts';
import { type createSelection, isSessionOf } from './selection.ts';
import type { TabsState } from './state.ts';
import type { ChatTabsDeps } from './types.ts';

/** How tabs go: closed by the user, or with their conversation. */
export function createLeaving(
  state: TabsState,
  deps: Pick<ChatTabsDeps, 'activeProfile' | 'historyConnection' | 'setActiveProfile' | 'showChat'>,
  selection: ReturnType<typeof createSelection>,
) {
  function decideClose(run: ChatRun): TabCloseDecision {
    const { restoreError, restoringRunId } = state.view();
    const failed = restoreError?.kind === 'run' && restoreError.runId === run.runId;
    const drafts = [state.draftOf(run).read(), ...state.drafts.leftOf(run)];
    const draftOccupied = drafts.some(hasOwnContent) || run.activity.fillsDraft > 0;
    return tabCloseDecision(
      { ...run, draftOccupied },
      {
        restoring: failed || restoringRunId === run.runId,
        // A chat that has no engine yet gets the present one with its first message.
        stopCurrent: run.engine === undefined || isSameEngine(run.engine, deps.historyConnection()),
        work: state.stops.get(run.runId)?.readWork(),
      },
    );
  }

  /** Takes tabs away without a question. One whose work goes on stays in the list, unseen, until that is over. */
  async function closeViews(ids: readonly string[]): Promise<void> {
    const { runs, activeRunId, restoreError } = state.view();
    const closing = new Set(ids);
    const open = runs.filter((run) => !run.activity.backgroundClosed);
    const left = runs.flatMap((run) => (closing.has(run.runId) ? letGo(run) : run));
    if (restoreError?.kind === 'run' && closing.has(restoreError.runId)) state.change({ restoreError: null });
    if (!closing.has(activeRunId)) {
      if (closing.has(selection.chosen().id)) selection.beginChoice(activeRunId);
      state.change({ runs: left });
      state.inputFocus.wantAfterClose(activeRunId);
      return;
    }

    const next = nextRunAfterClose(open, activeRunId, closing);
    const isReady = next && (!next.sessionId || state.isMounted(next.runId));
    const profile = state.find(activeRunId)?.profile ?? deps.activeProfile();
    if (isReady) selection.choose(next.runId, left);
    const shown = isReady ? next : selection.openBlank(profile, left);
    deps.setActiveProfile(shown.profile);
    deps.showChat();
    state.inputFocus.wantAfterClose(shown.runId);
    if (next && !isReady) await replaceByNeighbour(shown, next);
  }

  /** What stays of a closed tab. */
  function letGo(run: ChatRun): ChatRun[] {
    const goesOn = decideClose(run).stop;
    run.activity.backgroundClosed = goesOn;
    run.activity.closing = !goesOn;
    if (goesOn) {
      state.drafts.closeRun(run.runId);
      state.outboxOf(run.runId).releaseSeen();
    }
    return goesOn ? [{ ...run, draftOccupied: false }] : [];
  }

  /** A blank tab stands in while the neighbour's history is read. */
  async function replaceByNeighbour(blank: ChatRun, neighbour: ChatRun) {
    const isUnused = () => {
      const now = state.find(blank.runId);
      return now !== undefined && isScratchRun(state.withDraftOccupancy(now));
    };
    await selection.handleActivateRun(neighbour.runId, isUnused);
    if (isUnused() && state.view().activeRunId === neighbour.runId) {
      state.change({ runs: state.view().runs.filter(({ runId }) => runId !== blank.runId) });
    }
  }

  /** A stored conversation was deleted: its tabs go with it. */
  function handleSessionDeleted(sessionId: string, profile: string): void {
    const doubted = state.takeDoubted(sessionId).map(({ id }) => id);
    if (doubted.length > 0) void window.ostrelAPI.releaseMessages(doubted).catch(() => {}); // The next start does it.
    const engine = deps.historyConnection();
    const { runs, activeRunId } = state.view();
    const gone = runs.filter((run) => isSessionOf(run, sessionId, profile, engine));
    if (gone.length === 0) return;
    for (const { runId } of gone) state.outboxOf(runId).releaseAll();
    const left = runs.filter((run) => !gone.includes(run));
    if (left.some((run) => run.runId === activeRunId)) state.change({ runs: left });
    else selection.openBlank(profile, left);
  }

  const openSessionIds = (profile: string): string[] =>
    state.view().runs.flatMap((run) => (run.profile === profile && run.sessionId ? [run.sessionId] : []));

  function handleSessionRenamed(sessionId: string, profile: string, title: string): void {
    const engine = deps.historyConnection();
    for (const run of state.view().runs) {
      if (isSessionOf(run, sessionId, profile, engine)) state.patch(run.runId, { title });
    }
  }

  /**
   * The profile is about to be deleted: its tabs go whatever they hold, those that work in the background too. The
   * returned function hears whether it is gone; else the tabs come back with what they held.
   */
  function closeTabsOfProfile(profile: string): (isGone: boolean) => void {
    const { runs, activeRunId } = state.view();
    const closed = runs.filter((run) => run.profile === profile);
    const left = runs.filter((run) => run.profile !== profile);
    for (const { runId, activity } of closed) {
      state.stops.get(runId)?.recallQueue?.();
      activity.closing = true;
      state.putAside.add(runId);
    }
    if (left.some((run) => run.runId === activeRunId)) state.change({ runs: left });
    else selection.openBlank(deps.activeProfile(), left);

    return (isGone) => {
      for (const { runId } of closed) {
        state.putAside.delete(runId);
        if (isGone) state.outboxOf(runId).releaseAll();
      }
      // Nobody looks for a tab that worked in the background.
      const back = closed.filter((run) => !isGone && !run.activity.backgroundClosed);
      state.change({ runs: [...state.view().runs, ...back.map(reopened)] });
      for (const run of closed) if (!back.includes(run)) state.discard(run);
    };
  }

  const reopened = (run: ChatRun): ChatRun => ({
    ...run,
    activity: new ChatRunActivity(run.activity.choices, run.activity.left),
    loading: false,
    asks: undefined,
    cutOff: run.loading || run.cutOff,
  });

  /** Whether a tab still works on a conversation that someone wants to delete. */
  function isDeletingBusySession(sessionId: string, profile: string): boolean {
    const engine = deps.historyConnection();
    return state.view().runs.some((run) => {
      const { dispatching, catalogStarting, closing } = run.activity;
      const busy = run.loading || dispatching > 0 || catalogStarting > 0 || closing;
      return busy && isSessionOf(run, sessionId, profile, engine);
    });
  }

  const endingWithQuorvel = () =>
    state.view().runs.flatMap(({ runId }) => {
      const page = state.stops.get(runId);
      return page?.readWork().endsWithQuorvel ? [page] : [];
    });

  /** How many answers would be cut by quitting, those in the background too. */
  const answersEndingWithQuorvel = (): number => endingWithQuorvel().length;

  const awaitsHelpers = (): boolean => state.view().runs.some(({ activity }) => activity.awaitsHelpers);

  /** An engine that is told to stop stores what the agent has said so far; one that is killed doesn't. */
  const stopAnswers = (): Promise<unknown> =>
    Promise.allSettled(endingWithQuorvel().map((page) => page.captureStop?.()?.()));

  /** Tells a draft from others, and no password. */
  function wordsOf(run: ChatRun, { text, attachments, withheld }: DraftSnapshot): string {
    const files = attachments.map(({ name }) => name).join(t('common.quotedSeparator'));
    return (!withheld && firstWords(text)) || files || runLabel(run, t);
  }

  /**
   * What was typed or attached and never sent: only this page has it. `words` tell it from
   * others, and `text` is what an account keeps of it, which is nothing of what was typed for another engine.
   */
  const unsentDrafts = () =>
    state.view().runs.flatMap((run) => {
      const unsentOf = (draft: DraftSnapshot | undefined) => {
        const own = hasOwnContent(draft) && draft && state.outboxOf(run.runId).addedTo(draft);
        if (!own || !hasContent(own)) return [];
        const words = wordsOf(run, { ...draft, ...own });
        return { words, text: draft.withheld ? '' : own.text };
      };
      const [left] = state.drafts.leftOf(run).flatMap(unsentOf);
      return left ? { ...left, text: '' } : unsentOf(state.draftOf(run).read());
    });

  /** The first words of what would go with the conversation, also of what came back from its engine. */
  function unsentIn(sessionId: string, profile: string): string[] {
    const engine = deps.historyConnection();
    return state.view().runs.flatMap((run) => {
      if (!isSessionOf(run, sessionId, profile, engine)) return [];
      const drafts = [state.draftOf(run).read(), ...state.drafts.leftOf(run)];
      return drafts.flatMap((draft) => (draft && hasOwnContent(draft) ? wordsOf(run, draft) : []));
    });
  }

  function openSessionTitle(sessionId: string, profile: string): string {
    const run = state.view().runs.find((run) => run.sessionId === sessionId && run.profile === profile);
    return runTitle(run);
  }

  return {
    decideClose,
    answersEndingWithQuorvel,
    awaitsHelpers,
    stopAnswers,
    unsentDrafts,
    unsentIn,
    closeViews,
    closeTabsOfProfile,
    openSessionIds,
    openSessionTitle,
    handleSessionDeleted,
    handleSessionRenamed,
    isDeletingBusySession,
  };
}
