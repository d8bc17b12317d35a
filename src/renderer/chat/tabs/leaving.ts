import {
  type ChatRun,
  isScratchRun,
  nextRunAfterClose,
  type TabCloseDecision,
  tabCloseDecision,
} from '../runs/index.ts';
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
    const { epoch } = deps.historyConnection();
    const failed = restoreError?.kind === 'run' && restoreError.runId === run.runId;
    return tabCloseDecision(state.withDraftOccupancy(run), {
      restoring: failed || restoringRunId === run.runId,
      stopCurrent: run.loadingEpoch === epoch && (!run.sessionId || run.sessionOwnerEpoch === epoch),
      work: state.stops.get(run.runId)?.(),
    });
  }

  /** Closes a tab that nothing would be lost with. Others stay. */
  async function closeTab(runId: string): Promise<void> {
    const closed = state.find(runId);
    if (!closed || decideClose(closed).single !== 'direct') return;
    closed.activity.closing = true;

    const { runs, activeRunId, restoreError } = state.view();
    const left = runs.filter((run) => run !== closed);
    if (restoreError?.kind === 'run' && restoreError.runId === runId) state.change({ restoreError: null });
    if (activeRunId !== runId) {
      if (selection.selectedId() === runId) selection.beginSelectionIntent(activeRunId);
      state.change({ runs: left });
      state.inputFocus.want(activeRunId);
      return;
    }

    const open = runs.filter((run) => !run.activity.backgroundClosed);
    const next = nextRunAfterClose(open, runId, new Set([runId]));
    const mustRead = next?.sessionId && !state.isMounted(next.runId);
    if (next && !mustRead) {
      selection.choose(next.runId, left);
      state.inputFocus.want(next.runId);
      deps.setActiveProfile(next.profile);
    } else {
      const blank = selection.openBlank(closed.profile, left);
      state.inputFocus.want(blank.runId);
      deps.setActiveProfile(closed.profile);
      if (next) await replaceByNeighbour(blank, next);
    }
  }

  /** A blank tab stands in while the neighbour's history is read. */
  async function replaceByNeighbour(blank: ChatRun, neighbour: ChatRun) {
    await selection.handleActivateRun(neighbour.runId);
    const now = state.find(blank.runId);
    const unused = now && isScratchRun(state.withDraftOccupancy(now));
    if (unused && state.view().activeRunId === neighbour.runId) {
      state.change({ runs: state.view().runs.filter((run) => run !== now) });
    }
  }

  /** A stored conversation was deleted: its tabs go with it. */
  function handleSessionDeleted(sessionId: string, profile: string): void {
    const { epoch } = deps.historyConnection();
    const { runs, activeRunId } = state.view();
    const left = runs.filter((run) => !isSessionOf(run, sessionId, profile, epoch));
    if (left.length === runs.length) return;
    if (left.some((run) => run.runId === activeRunId)) state.change({ runs: left });
    else selection.openBlank(profile, left);
  }

  /** Whether a tab still works on a conversation that someone wants to delete. */
  function isDeletingBusySession(sessionId: string, profile: string): boolean {
    const { epoch } = deps.historyConnection();
    return state.view().runs.some((run) => {
      const { dispatching, catalogStarting, closing } = run.activity;
      const busy = run.loading || dispatching > 0 || catalogStarting > 0 || closing;
      return busy && isSessionOf(run, sessionId, profile, epoch);
    });
  }

  return { decideClose, closeTab, handleSessionDeleted, isDeletingBusySession };
}
