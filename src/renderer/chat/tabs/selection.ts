import type { ChatChoices } from '../../../shared/chat/open-tab.ts';
import { SESSION_CHANNEL_SOURCES } from '../../../shared/history/sessions.ts';
import { t } from '../../i18n/index.ts';
import { createLatest } from '../../latest.ts';
import { refusalOf } from '../../refusal.ts';
import { type ChatMessage, isBubbleMessage } from '../rows/index.ts';
import {
  type ChatRun,
  type EngineName,
  isSameEngine,
  isScratchRun,
  mintRun,
  openSessionRunTransition,
  patchRun,
  remountHistory,
  type StoredRows,
  selectProfileRunTransition,
} from '../runs/index.ts';
import type { TabsState, TabsView } from './state.ts';
import { readStoredRows } from './stored-rows.ts';
import type { ChatTabsDeps, FailedRestore, RestoreRequest, SessionMetadata } from './types.ts';

/** What the user wants to look at: a tab, or a conversation that is to get one. */
interface Choice {
  readonly id: string;
  isLatest(): boolean;
}

const NOTHING_READ = { opening: false, restoringRunId: null, resumingSessionId: null };

/**
 * Choosing what to look at: a new chat, a tab, a stored conversation, a profile. Reading history takes time, and only
 * the latest choice may still act when its history has come.
 */
export function createSelection(state: TabsState, deps: ChatTabsDeps) {
  const latest = createLatest();
  const first: Choice = { id: state.view().activeRunId, isLatest: latest.begin() };
  let choice = first;
  /** A profile that the engine hasn't agreed to yet, and what the window showed before. */
  let tried: { choice: Choice; before: TabsView & { choices?: ChatChoices | undefined } } | undefined;

  function beginChoice(id: string): Choice {
    choice = { id, isLatest: latest.begin() };
    // What is still read for an earlier choice holds nobody up.
    state.change(NOTHING_READ);
    return choice;
  }

  /** Makes a run the active one, together with the tabs as they then are. */
  function choose(activeRunId: string, runs: readonly ChatRun[] = state.view().runs) {
    beginChoice(activeRunId);
    state.change({ runs, activeRunId, restoreError: null });
  }

  const isBlank = (run: ChatRun | undefined): run is ChatRun =>
    run !== undefined && isScratchRun(state.withDraftOccupancy(run));

  function activeScratchRun(): ChatRun | undefined {
    const run = state.find(state.view().activeRunId);
    return isBlank(run) ? run : undefined;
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

  /** Each profile has servers and keys of its own: what was chosen of another's models for the blank tab doesn't go along. */
  function leaveModel(profile: string): void {
    const blank = activeScratchRun();
    if (!blank || blank.profile === profile) return;
    const { route: _, ...choices } = blank.activity.choices;
    blank.activity.choices = choices;
  }

  function handleSelectProfile(profile: string): void {
    leaveModel(profile);
    deps.setActiveProfile(profile);
    const { runs, activeRunId } = state.view();
    const next = selectProfileRunTransition(runs.map(state.withDraftOccupancy), activeRunId, profile);
    choose(next.activeRunId, next.runs);
  }

  function handleChatWithProfile(profile: string): void {
    leaveModel(profile);
    deps.setActiveProfile(profile);
    const blank = activeScratchRun();
    if (blank) choose(blank.runId, patchRun(state.view().runs, blank.runId, { profile }));
    else openBlank(profile);
    showActive();
  }

  /**
   * Shows what the user chose before the engine has agreed to its profile. The returned function takes the engine's word:
   * after a refusal the window goes back, unless the user has chosen something else since.
   */
  function tryProfile(show: () => void): (agreed: boolean) => boolean {
    // Of several that wait, the first tells where to go back to.
    const now = { ...state.view(), choices: activeScratchRun()?.activity.choices };
    const before = tried && tried.choice === choice ? tried.before : now;
    show();
    const own = { choice, before };
    tried = own;
    return (agreed) => {
      if (tried === own) tried = undefined;
      const goesBack = !agreed && own.choice.isLatest();
      if (goesBack) goBackTo(before);
      return goesBack;
    };
  }

  /** Whatever was typed meanwhile keeps its tab. */
  function goBackTo({ runs, activeRunId, choices }: NonNullable<typeof tried>['before']): void {
    const profile = runs.find((run) => run.runId === activeRunId)?.profile ?? deps.activeProfile();
    const run = state.find(activeRunId);
    const goOnIn = state.inputFocus.wantInstead();
    deps.setActiveProfile(profile);
    if (run?.profile !== profile && !isBlank(run)) return void goOnIn(openBlank(profile).runId);
    if (run && choices) run.activity.choices = choices;
    state.patch(activeRunId, { profile });
    const isLeftOver = (run: ChatRun) => isBlank(run) && runs.every(({ runId }) => runId !== run.runId);
    void bringToFront(activeRunId).then((isBack) => {
      if (!isBack) return;
      state.change({ runs: state.view().runs.filter((run) => !isLeftOver(run)) });
      goOnIn(activeRunId);
    });
  }

  /** Moves the window's first tab to the engine's own profile, if the user has not begun anything yet. */
  function adoptInitialProfile(profile: string): void {
    const { runs } = state.view();
    const blank = activeScratchRun();
    if (choice !== first || runs.length !== 1 || !blank) return;
    deps.setActiveProfile(profile);
    state.patch(blank.runId, { profile });
  }

  /** With `isWanted`, which is asked once its history has come, nobody has chosen the tab, and nobody is held up. */
  async function handleActivateRun(runId: string, isWanted?: () => boolean): Promise<void> {
    // At once: whoever goes to another page while the history is read stays there.
    if (!isWanted) deps.showChat();
    await activate(runId, isWanted);
  }

  async function activate(runId: string, isWanted?: () => boolean): Promise<void> {
    const goOnIn = state.inputFocus.wantLater();
    if (await bringToFront(runId, isWanted)) goOnIn(runId);
  }

  /** False when it stays behind. */
  async function bringToFront(runId: string, isWanted?: () => boolean): Promise<boolean> {
    const own = beginChoice(runId);
    const connection = deps.historyConnection();
    const run = state.find(runId);
    if (!run) return false;
    const mustRead = !state.isMounted(runId) && run.sessionId !== null;
    if (mustRead && !isSameEngine(run.engine, connection)) {
      // The connected engine doesn't have it, or means another conversation by this id.
      const reason = t('errors.otherEngineChat');
      state.change({ restoreError: { kind: 'run', runId, connection, reason, isFinal: true } });
      return false;
    }
    state.change({ restoreError: null, opening: mustRead && !isWanted });
    const seed = mustRead ? await loadRestorableHistory({ kind: 'run', runId }, own) : undefined;
    if (mustRead && !seed) return false;

    const now = state.find(runId);
    const overtaken = !own.isLatest() || connection !== deps.historyConnection();
    if (overtaken || now?.sessionId !== run.sessionId || now.profile !== run.profile) return false;
    if (isWanted?.() === false) {
      beginChoice(state.view().activeRunId);
      return false;
    }
    console.info('[chat-tabs] activated');
    const { runs } = state.view();
    state.change({
      runs: seed ? patchRun(runs, runId, remountHistory(seed)) : runs,
      activeRunId: runId,
      // Its draft is still there. One without a name was never stored, and one that was cut off may be stored yet.
      restoreError:
        seed?.isLost && (run.title || run.firstMessageTitle) && !run.cutOff ? lost({ kind: 'run', runId }) : null,
    });
    deps.setActiveProfile(now.profile);
    return true;
  }

  function handleResumeSession(
    sessionId: string,
    profile: string = deps.activeProfile(),
    metadata?: SessionMetadata,
  ): Promise<void> {
    deps.showChat();
    if (state.view().resumingSessionId !== sessionId) state.typedAhead.text = '';
    return openSession(sessionId, profile, metadata);
  }

  async function openSession(sessionId: string, profile: string, metadata?: SessionMetadata): Promise<void> {
    const connection = deps.historyConnection();
    const live = state.view().runs.find((run) => isSessionOf(run, sessionId, profile, connection));
    if (live) {
      live.activity.backgroundClosed = false;
      live.activity.opened = true;
      state.change({ runs: [...state.view().runs] });
      return activate(live.runId);
    }
    const id = `resume:${profile}:${sessionId}`;
    if (choice.id === id && state.view().resumingSessionId === sessionId) return;

    const own = beginChoice(id);
    const goOnIn = state.inputFocus.wantLater();
    state.change({ resumingSessionId: sessionId, opening: true, restoreError: null });
    // Whoever names it may not know yet that the conversation was compressed.
    const goesOnAs = deps.latestSession(sessionId, profile);
    const request: RestoreRequest = { kind: 'session', sessionId, profile, metadata };
    const seed = await loadRestorableHistory(request, own, goesOnAs);
    const latestId = await goesOnAs;
    if (!own.isLatest() || connection !== deps.historyConnection()) return;
    if (latestId !== sessionId) return openSession(latestId, profile, metadata);
    if (!seed) return;
    const opened: ChatRun = {
      ...mintRun(profile),
      ...remountHistory(seed),
      sessionId,
      engine: connection,
      title: metadata?.title ?? undefined,
      startedAt: metadata?.startedAt || firstTime(seed.rows),
      project: projectOf(metadata?.contextFolder),
      messenger: SESSION_CHANNEL_SOURCES.find((source) => source === metadata?.source),
    };
    opened.activity.opened = true;
    const { runs, activeRunId } = state.view();
    const next = openSessionRunTransition(runs.map(state.withDraftOccupancy), activeRunId, opened);
    choose(next.activeRunId, next.runs);
    state.draftOf(opened).update({ text: state.typedAhead.text }, 0);
    state.typedAhead.text = '';
    goOnIn(next.activeRunId);
  }

  /**
   * The stored rows of a conversation; nothing when they can't be read, or when nobody waits for them any more. `also` is
   * awaited beside them.
   */
  async function loadRestorableHistory(
    request: RestoreRequest,
    own: Choice,
    also?: Promise<unknown>,
  ): Promise<StoredRows | undefined> {
    const connection = deps.historyConnection();
    const source = request.kind === 'run' ? state.find(request.runId) : request;
    if (!source?.sessionId || !source.profile) return undefined;
    const { sessionId, profile } = source;
    const isCurrent = () => {
      const run = request.kind === 'run' ? state.find(request.runId) : source;
      const sameSource = run?.sessionId === sessionId && run.profile === profile;
      return sameSource && connection === deps.historyConnection() && own.isLatest();
    };
    // The chat in front gets no focus back: what is typed now is meant for the other one.
    const fail = (failure: unknown) => {
      console.warn('[chat-tabs] restore-failed');
      const isFar = connection.mode === 'ssh' || connection.mode === 'remote';
      state.change({ restoreError: { ...request, connection, ...(isFar && { reason: refusalOf(failure) }) } });
    };

    console.info('[chat-tabs] restore-started');
    if (request.kind === 'run') state.change({ restoringRunId: request.runId });
    try {
      // Whoever left the tab in the middle comes back to the same place, which may lie anywhere.
      const wasAway = request.kind === 'run' && state.scrollPositions.get(request.runId)?.atBottom === false;
      const [stored] = await Promise.all([readStoredRows(deps, sessionId, profile, wasAway ? Infinity : 1), also]);
      if (!isCurrent()) return undefined;
      if (stored.isLost && request.kind === 'session') {
        state.change({ restoreError: lost(request) });
        return undefined;
      }
      console.info('[chat-tabs] restore-succeeded');
      return stored;
    } catch (failure) {
      // The banner tells the user and offers another try; the main process has logged the cause.
      if (isCurrent()) fail(failure);
      return undefined;
    } finally {
      if (own.isLatest()) state.change(NOTHING_READ);
    }
  }

  /** Another try finds nothing either. */
  const lost = (request: RestoreRequest): FailedRestore => ({
    ...request,
    connection: deps.historyConnection(),
    reason: t('errors.chatLost'),
    isFinal: true,
  });

  /** Gives a tab whose page broke down a new one, with what is stored of its conversation. */
  async function reviveRun(runId: string): Promise<void> {
    const own = beginChoice(runId);
    const stored = state.find(runId)?.sessionId;
    const seed = stored ? await loadRestorableHistory({ kind: 'run', runId }, own) : undefined;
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
      if (state.isMounted(runId)) {
        state.patch(runId, { ...remountHistory(stored), revivals: (run.revivals ?? 0) + 1 });
      }
    }
    const runs = state.view().runs.filter((run) => run.profile === profile && isSameEngine(run.engine, connection));
    await Promise.all(runs.map(readAgain));
  }

  /** Repeats what the restore banner is about. */
  async function retryRestore(): Promise<void> {
    const failed = state.view().restoreError;
    if (!failed) return;
    deps.showChat();
    await restoreAgain(failed);
  }

  const dropRestore = () => state.change({ restoreError: null });

  const restoreAgain = (failed: RestoreRequest): Promise<void> =>
    failed.kind === 'run' ? activate(failed.runId) : openSession(failed.sessionId, failed.profile, failed.metadata);

  /** Repeats it as soon as that can succeed. Whoever has begun to write elsewhere meanwhile stays there. */
  async function retryOnceReadable(): Promise<void> {
    const failed = state.view().restoreError;
    const source = failed?.kind === 'run' ? state.find(failed.runId) : failed;
    if (!failed || !source?.sessionId) return;
    const isCurrent = () => failed.connection === deps.historyConnection();
    if (failed.isFinal && isCurrent()) return;
    const readable =
      isCurrent() &&
      (await deps.readHistory(source.sessionId, source.profile).then(
        () => true,
        () => false, // The banner says so already.
      ));
    if (failed !== state.view().restoreError || (!readable && isCurrent())) return;
    if (isCurrent() && !state.inputFocus.isWriting()) await restoreAgain(failed);
    else state.change({ restoreError: null });
  }

  return {
    beginChoice,
    /** Another object with every choice. */
    chosen: () => choice,
    choose,
    openBlank,
    adoptInitialProfile,
    showActive,
    handleNewChat,
    handleSelectProfile,
    handleChatWithProfile,
    tryProfile,
    handleActivateRun,
    handleResumeSession,
    handleHistoryReplaced,
    reviveRun,
    retryRestore,
    dropRestore,
    retryOnceReadable,
  };
}

export function isSessionOf(run: ChatRun, sessionId: string, profile: string, engine: EngineName): boolean {
  return run.sessionId === sessionId && run.profile === profile && isSameEngine(run.engine, engine);
}

/** The last part of a folder's path. */
export function projectOf(folder: string | null | undefined): string | undefined {
  return folder?.split(/[\\/]/).findLast((part) => part !== '');
}

function firstTime(rows: readonly ChatMessage[]): number | undefined {
  for (const row of rows) if (isBubbleMessage(row) && row.timestamp) return row.timestamp;
  return undefined;
}
