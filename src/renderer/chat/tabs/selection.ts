import { type ChatMessage, isBubbleMessage } from '../rows/index.ts';
import {
  type ChatRun,
  isScratchRun,
  mintRun,
  openSessionRunTransition,
  patchRun,
  remountHistory,
  type StoredRows,
  selectProfileRunTransition,
} from '../runs/index.ts';
import type { TabsState } from './state.ts';
import { readStoredRows } from './stored-rows.ts';
import type { ChatTabsDeps, RestoreRequest, SessionMetadata } from './types.ts';

/**
 * Choosing what to look at: a new chat, a tab, a stored conversation, a profile. Reading history takes time, so every
 * choice is an intent with a number, and only the latest one may still act when its history has come.
 */
export function createSelection(state: TabsState, deps: ChatTabsDeps) {
  let intent = { generation: 0, id: state.view().activeRunId };
  /** The intent for which a tab's history is being read. */
  let restoring = 0;
  const resuming = new Set<string>();

  function beginSelectionIntent(id: string): number {
    intent = { generation: intent.generation + 1, id };
    return intent.generation;
  }

  const isCurrentSelectionIntent = (generation: number, id: string) =>
    intent.generation === generation && intent.id === id;

  /** Makes a run the active one, together with the tabs as they then are. */
  function choose(activeRunId: string, runs: readonly ChatRun[] = state.view().runs) {
    beginSelectionIntent(activeRunId);
    state.change({ runs, activeRunId, restoreError: null });
  }

  function activeScratchRun(): ChatRun | undefined {
    const run = state.find(state.view().activeRunId);
    return run && isScratchRun(state.withDraftOccupancy(run)) ? run : undefined;
  }

  /** Whoever chose a conversation wants to go on with it, so its input gets the focus. */
  function showActive(): void {
    deps.showChat();
    state.inputFocus.want(state.view().activeRunId);
  }

  function handleNewChat(): void {
    const blank = activeScratchRun();
    if (blank) choose(blank.runId);
    else openBlank(deps.activeProfile());
    showActive();
  }

  function openBlank(profile: string, beside: readonly ChatRun[] = state.view().runs): ChatRun {
    const run = mintRun(profile);
    choose(run.runId, [...beside, run]);
    return run;
  }

  function handleSelectProfile(profile: string): void {
    deps.setActiveProfile(profile);
    const { runs, activeRunId } = state.view();
    const next = selectProfileRunTransition(runs.map(state.withDraftOccupancy), activeRunId, profile);
    choose(next.activeRunId, next.runs);
  }

  function handleChatWithProfile(profile: string): void {
    deps.setActiveProfile(profile);
    const blank = activeScratchRun();
    if (blank) choose(blank.runId, patchRun(state.view().runs, blank.runId, { profile }));
    else openBlank(profile);
    showActive();
  }

  /** Moves the window's first tab to the engine's own profile, if the user has not begun anything yet. */
  function adoptInitialProfile(profile: string): void {
    const { runs } = state.view();
    const blank = activeScratchRun();
    if (intent.generation > 0 || runs.length !== 1 || !blank) return;
    deps.setActiveProfile(profile);
    state.patch(blank.runId, { profile });
  }

  /** `isWanted` is asked once its history has come. */
  async function handleActivateRun(runId: string, isWanted = () => true): Promise<void> {
    const generation = beginSelectionIntent(runId);
    const connection = deps.historyConnection();
    const run = state.find(runId);
    if (!run) return;
    state.change({ restoreError: null });
    const mustRead = !state.isMounted(runId) && run.sessionId !== null;
    const seed = mustRead ? await loadRestorableHistory({ kind: 'run', runId }, generation, runId) : undefined;
    if (mustRead && !seed) return;

    const now = state.find(runId);
    const overtaken = !isCurrentSelectionIntent(generation, runId) || connection !== deps.historyConnection();
    if (overtaken || now?.sessionId !== run.sessionId || now.profile !== run.profile) return;
    if (!isWanted()) return void beginSelectionIntent(state.view().activeRunId);
    console.info('[chat-tabs] activated');
    const { runs } = state.view();
    state.change({
      runs: seed ? patchRun(runs, runId, remountHistory(seed)) : runs,
      activeRunId: runId,
      restoreError: null,
    });
    deps.setActiveProfile(now.profile);
    showActive();
  }

  async function handleResumeSession(
    sessionId: string,
    profile: string = deps.activeProfile(),
    metadata?: SessionMetadata,
  ): Promise<void> {
    const connection = deps.historyConnection();
    const live = state.view().runs.find((run) => isSessionOf(run, sessionId, profile, connection.epoch));
    if (live) {
      live.activity.backgroundClosed = false;
      state.change({ runs: [...state.view().runs] });
      return handleActivateRun(live.runId);
    }
    if (resuming.has(sessionId)) return;

    const intentId = `resume:${profile}:${sessionId}`;
    const generation = beginSelectionIntent(intentId);
    resuming.add(sessionId);
    state.change({ resumingSessionId: sessionId, restoreError: null });
    try {
      const request: RestoreRequest = { kind: 'session', sessionId, profile, metadata };
      const seed = await loadRestorableHistory(request, generation, intentId);
      const overtaken = !isCurrentSelectionIntent(generation, intentId) || connection !== deps.historyConnection();
      if (!seed || overtaken) return;
      const opened: ChatRun = {
        ...mintRun(profile),
        ...remountHistory(seed),
        sessionId,
        sessionOwnerEpoch: connection.epoch,
        title: metadata?.title ?? undefined,
        startedAt: metadata?.startedAt || firstTime(seed.rows),
        project: projectOf(metadata?.contextFolder),
      };
      const { runs, activeRunId } = state.view();
      const next = openSessionRunTransition(runs.map(state.withDraftOccupancy), activeRunId, opened);
      intent = { generation, id: opened.runId };
      state.change(next);
      showActive();
    } finally {
      resuming.delete(sessionId);
      if (state.view().resumingSessionId === sessionId) state.change({ resumingSessionId: null });
    }
  }

  /** The stored rows of a conversation; nothing when they can't be read, or when nobody waits for them any more. */
  async function loadRestorableHistory(
    request: RestoreRequest,
    generation: number,
    intentId: string,
  ): Promise<StoredRows | undefined> {
    const connection = deps.historyConnection();
    const source = request.kind === 'run' ? state.find(request.runId) : request;
    if (!source?.sessionId || !source.profile) return undefined;
    const { sessionId, profile } = source;
    const isCurrent = () => {
      const run = request.kind === 'run' ? state.find(request.runId) : source;
      const sameSource = run?.sessionId === sessionId && run.profile === profile;
      return sameSource && connection === deps.historyConnection() && isCurrentSelectionIntent(generation, intentId);
    };
    const fail = () => {
      console.warn('[chat-tabs] restore-failed');
      state.change({ restoreError: request });
    };

    console.info('[chat-tabs] restore-started');
    if (request.kind === 'run') {
      restoring = generation;
      state.change({ restoringRunId: request.runId });
    }
    try {
      // Whoever left the tab in the middle comes back to the same place, which may lie anywhere.
      const wasAway = request.kind === 'run' && state.scrollPositions.get(request.runId)?.atBottom === false;
      const stored = await readStoredRows(deps, sessionId, profile, wasAway ? Infinity : 1);
      if (!isCurrent()) return undefined;
      // A conversation always holds something: an empty answer means that its store could not be read.
      if (stored.rows.length === 0) return void fail();
      console.info('[chat-tabs] restore-succeeded');
      return stored;
    } catch {
      // The banner tells the user and offers another try; the main process has logged the cause.
      if (isCurrent()) fail();
      return undefined;
    } finally {
      if (restoring === generation) state.change({ restoringRunId: null });
    }
  }

  /** Gives a tab whose page broke down a new one, with what is stored of its conversation. */
  async function reviveRun(runId: string): Promise<void> {
    const generation = beginSelectionIntent(runId);
    const stored = state.find(runId)?.sessionId;
    const seed = stored ? await loadRestorableHistory({ kind: 'run', runId }, generation, runId) : undefined;
    const run = state.find(runId);
    if (!run || (stored && !seed)) return;
    state.change({ restoreError: null });
    state.patch(runId, { ...(seed && remountHistory(seed)), revivals: (run.revivals ?? 0) + 1 });
  }

  /**
   * The profile's store was replaced: its tabs show what it holds now. One whose conversation it lacks keeps its rows,
   * which are the last that the user sees of them; one at work learns of the store by itself.
   */
  async function handleHistoryReplaced(profile: string): Promise<void> {
    const connection = deps.historyConnection();
    async function readAgain({ runId, sessionId }: ChatRun): Promise<void> {
      if (!sessionId) return;
      const stored = await readStoredRows(deps, sessionId, profile, 1).catch(() => undefined); // Then it stays too.
      const run = state.find(runId);
      if (!stored?.rows.length || run?.sessionId !== sessionId || connection !== deps.historyConnection()) return;
      if (run.loading || run.activity.dispatching > 0 || run.voiceHistoryHeld) return;
      state.scrollPositions.delete(runId);
      const page = state.isMounted(runId) && { ...remountHistory(stored), revivals: (run.revivals ?? 0) + 1 };
      state.patch(runId, { ...page, sessionOwnerEpoch: connection.epoch });
    }
    const runs = state.view().runs.filter((run) => run.profile === profile);
    await Promise.all(runs.map(readAgain));
  }

  /** Repeats what the restore banner is about. */
  async function retryRestore(): Promise<void> {
    const failed = state.view().restoreError;
    if (failed?.kind === 'run') await handleActivateRun(failed.runId);
    else if (failed) await handleResumeSession(failed.sessionId, failed.profile, failed.metadata);
  }

  return {
    beginSelectionIntent,
    selectedId: () => intent.id,
    /** Changes with every choice. */
    choices: () => intent.generation,
    choose,
    openBlank,
    adoptInitialProfile,
    handleNewChat,
    handleSelectProfile,
    handleChatWithProfile,
    handleActivateRun,
    handleResumeSession,
    handleHistoryReplaced,
    reviveRun,
    retryRestore,
  };
}

export function isSessionOf(run: ChatRun, sessionId: string, profile: string, epoch: number): boolean {
  return run.sessionId === sessionId && run.profile === profile && run.sessionOwnerEpoch === epoch;
}

/** The last part of a folder's path. */
export function projectOf(folder: string | null | undefined): string | undefined {
  return folder?.split(/[\\/]/).findLast((part) => part !== '');
}

function firstTime(rows: readonly ChatMessage[]): number | undefined {
  for (const row of rows) if (isBubbleMessage(row) && row.timestamp) return row.timestamp;
  return undefined;
}
