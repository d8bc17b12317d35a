import { type DraftBinding, hasContent } from '../drafts/index.ts';
import { type ChatRun, ChatRunActivity, isSameEngine, mintRun, type TabCloseWork } from '../runs/index.ts';
import type { ChatScrollPosition } from '../transcript/index.ts';
import { projectOf } from './selection.ts';
import type { TabsState } from './state.ts';
import type { ChatTabsDeps, StopWork } from './types.ts';

/** What the chat pages tell about themselves. Words of a page whose run is gone change nothing. */
export function createReports(
  state: TabsState,
  deps: Pick<ChatTabsDeps, 'historyConnection'>,
  activate: (runId: string) => Promise<void>,
) {
  /** The chat is the connected engine's from now on. What was begun in its tab for others gets one of its own. */
  function leaveToOthers({ runId, profile, activity }: ChatRun): void {
    const left = state.drafts.leftOf({ runId, profile }).filter(hasContent);
    if (left.length === 0) return;
    const run = { ...mintRun(profile), activity: new ChatRunActivity({}, activity.left) };
    activity.left.clear();
    for (const draft of left) state.drafts.store.moveLeft(draft, run.runId);
    state.draftOf(run);
    state.change({ runs: [...state.view().runs, run] });
  }

  function handleRunLoading(runId: string, loading: boolean, activityKnown = false): void {
    const run = state.find(runId);
    if (!run) return;
    if (loading || activityKnown) run.activity.claimed = true;
    if (run.activity.backgroundClosed && (!loading || !activityKnown)) {
      state.change({ runs: state.view().runs.filter((other) => other !== run) });
      return;
    }
    const begins = loading && !run.loading && run.sessionId === null;
    if (begins) leaveToOthers(run);
    state.patch(runId, {
      loading,
      asks: loading ? run.asks : undefined,
      ...(begins && { engine: deps.historyConnection() }),
      cutOff: loading ? undefined : run.cutOff,
      closeUnknown: run.closeUnknown === undefined ? undefined : !activityKnown,
    });
  }

  /** Its page failed to draw. What the engine was at goes on without it. */
  function handleRunBroken(runId: string): void {
    const run = state.find(runId);
    handleRunLoading(runId, false);
    state.patch(runId, { cutOff: run?.loading || run?.cutOff });
  }

  function handleRunSessionId(runId: string, sessionId: string | null): void {
    const run = state.find(runId);
    if (!run) return;
    const engine = deps.historyConnection();
    if (sessionId && (sessionId !== run.sessionId || isSameEngine(run.engine, engine)))
      state.draftOf(run).bindSession(sessionId);
    if (sessionId === run.sessionId) return;
    if (run.sessionId === null) leaveToOthers(run);
    state.patch(runId, { sessionId, engine: sessionId ? engine : undefined });
    state.outboxOf(runId).moved();
  }

  /** An engine that goes on with the conversation is its own, if by another address than before. */
  function handleRunResumed(runId: string): void {
    const run = state.find(runId);
    const { identity } = deps.historyConnection();
    if (!run?.sessionId || isSameEngine(run.engine, { identity })) return;
    const { identity: before, others = [] } = run.engine ?? {};
    state.patch(runId, { engine: { identity, others: [before, ...others] } });
    state.draftOf(run).bindSession(run.sessionId);
    state.outboxOf(runId).moved();
  }

  /** With a source, the title is made of the first message; without one, the agent chose it. */
  function handleRunTitle(runId: string, title: string, source?: 'first-message'): void {
    state.patch(runId, source ? { firstMessageTitle: title } : { title });
  }

  function handleRunRows(runId: string, hasRows: boolean): void {
    if ((state.find(runId)?.hasRows ?? false) !== hasRows) state.patch(runId, { hasRows });
  }

  /** The chat is a blank one again. */
  function handleRunCleared(runId: string): void {
    handleRunSessionId(runId, null);
    state.patch(runId, { title: undefined, firstMessageTitle: undefined, project: undefined });
  }

  /** False when the run's conversation is another engine's: here its id may mean another. */
  function isSavedSessionCurrent(runId: string): boolean {
    const run = state.find(runId);
    return run !== undefined && !run.activity.closing && isSameEngine(run.engine, deps.historyConnection());
  }

  /** Its conversation belongs to an engine that isn't connected now. */
  function isOfOtherEngine(runId: string): boolean {
    const run = state.find(runId);
    return run !== undefined && run.sessionId !== null && !isSameEngine(run.engine, deps.historyConnection());
  }

  /** What it sent last went to an engine that isn't connected now. */
  function isAwayFromEngine(runId: string): boolean {
    const engine = state.find(runId)?.engine;
    return engine !== undefined && !isSameEngine(engine, deps.historyConnection());
  }

  function handleTabProject(runId: string, folder: string | null): void {
    state.patch(runId, { project: projectOf(folder) });
  }

  function reportVoiceRetention(runId: string, held: boolean, closeState?: string): void {
    const run = state.find(runId);
    if (!run || ((run.voiceHistoryHeld ?? false) === held && run.voiceCloseState === closeState)) return;
    const voiceCloseRevision = (run.voiceCloseRevision ?? 0) + 1;
    state.patch(runId, { voiceHistoryHeld: held, voiceCloseState: closeState, voiceCloseRevision });
  }

  function registerRunStop(
    runId: string,
    readWork: () => TabCloseWork,
    captureStop?: () => StopWork | undefined,
    recallQueue?: () => void,
  ): () => void {
    const registration = { readWork, captureStop, recallQueue };
    state.stops.set(runId, registration);
    return () => {
      // A page that registered again keeps its newer reader.
      if (state.stops.get(runId) === registration) state.stops.delete(runId);
    };
  }

  function handleScrollPositionChange(runId: string, position: ChatScrollPosition): void {
    if (state.find(runId)) state.scrollPositions.set(runId, position);
  }

  /** Brings the user to a tab whose draft was just prepared elsewhere. */
  async function handleDraftPrepared(binding: DraftBinding): Promise<void> {
    const { runId } = binding.target;
    if (binding.read() && state.find(runId)) await activate(runId);
  }

  /** While the history of a chosen chat is read, what is typed waits for its message. */
  function handleStrayKey(key: string): void {
    const { activeRunId, restoringRunId, resumingSessionId } = state.view();
    const chosen = restoringRunId === null ? undefined : state.find(restoringRunId);
    if (resumingSessionId !== null) {
      if (key.length === 1) state.typedAhead.text += key;
      return;
    }
    if (!chosen) {
      state.inputFocus.takeKey(activeRunId);
      return;
    }
    const draft = state.draftOf(chosen);
    const { text = '', revision = 0 } = draft.read() ?? {};
    if (key.length === 1) draft.update({ text: text + key }, revision);
  }

  return {
    handleRunLoading,
    handleRunBroken,
    handleRunSessionId,
    handleRunResumed,
    handleRunTitle,
    handleRunRows,
    handleRunCleared,
    isSavedSessionCurrent,
    isOfOtherEngine,
    isAwayFromEngine,
    handleTabProject,
    reportVoiceRetention,
    registerRunStop,
    handleInputReady: state.inputFocus.handleInputReady,
    handleStrayKey,
    handleChosenBeside: () => state.inputFocus.wantAfterChoice(state.view().activeRunId),
    handleScrollPositionChange,
    handleDraftPrepared,
  };
}
