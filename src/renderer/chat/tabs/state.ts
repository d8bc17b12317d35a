import type { KeptMessage } from '../../../shared/chat/sent-message.ts';
import { createStore } from '../../store.ts';
import { onWindowEvent } from '../../window-events.ts';
import { type DraftBinding, DraftRuntime, hasContent } from '../drafts/index.ts';
import { createOutbox, type Outbox } from '../outbox/index.ts';
import {
  type ChatRun,
  mintRun,
  mountedChatRuns,
  patchRun,
  reconcileRecentRunIds,
  type TabCloseWork,
} from '../runs/index.ts';
import type { ChatScrollPosition } from '../transcript/index.ts';
import { createInputFocus } from './input-focus.ts';
import type { CloseReview, FailedRestore, StopWork } from './types.ts';

/** What the window shows of the tabs; a new record after every change. */
export interface TabsView {
  /** All runs in tab order, also those whose tab was closed while their work went on. */
  readonly runs: readonly ChatRun[];
  readonly activeRunId: string;
  /** The runs that have a live page. */
  readonly mounted: readonly ChatRun[];
  /** History that couldn't be read. */
  readonly restoreError: FailedRestore | null;
  readonly restoringRunId: string | null;
  /** Conversations whose tab went before the user had looked at what came last. */
  readonly unseenSessions: ReadonlySet<string>;
  readonly resumingSessionId: string | null;
  /** What the user chose is still being read. Until it is there, the chat in front takes no words. */
  readonly opening: boolean;
  /** The close that the user is being asked about. */
  readonly closeReview: CloseReview | null;
  /** Its work is being stopped. */
  readonly stopping: boolean;
}

export type TabsState = ReturnType<typeof createTabsState>;

/** How many conversations are kept with the first message of a new one, to tell it from them. */
const MOST_KNOWN = 50;

/** The tabs and what belongs to each. Every change counts at once, for whoever asks next. */
export function createTabsState(profile: string) {
  const first = mintRun(profile);
  let recentRunIds: readonly string[] = [first.runId];
  const store = createStore<TabsView>({
    runs: [first],
    activeRunId: first.runId,
    mounted: [first],
    restoreError: null,
    restoringRunId: null,
    unseenSessions: new Set(),
    resumingSessionId: null,
    opening: false,
    closeReview: null,
    stopping: false,
  });
  /** How each page tells of the work that closing its tab would touch. */
  const stops = new Map<
    string,
    { readWork(): TabCloseWork; captureStop?(): StopWork | undefined; recallQueue?(): void }
  >();
  const inputFocus = createInputFocus(first.runId);
  /** Runs whose tab may come back: what they hold stays. */
  const putAside = new Set<string>();
  const scrollPositions = new Map<string, ChatScrollPosition>();
  /** For a conversation that is being read, and has no tab yet. */
  const typedAhead = { text: '' };
  const outboxes = new Map<string, Outbox>();
  /** Of tabs that were closed before anybody knew whether the engine has them. */
  let doubted: readonly KeptMessage[] = [];
  let listed: readonly string[] = [];
  onWindowEvent('conversations:listed', ({ detail }) => {
    listed = detail.slice(0, MOST_KNOWN);
  });
  onWindowEvent('chat-choice-made', () => {
    for (const outbox of outboxes.values()) outbox.moved();
  });
  const drafts = new DraftRuntime((runId, draftOccupied) => patch(runId, { draftOccupied }));

  function change(changes: Partial<TabsView>): void {
    const before = store.get();
    const next = { ...before, ...changes };
    const { runs, activeRunId } = next;
    if (runs !== before.runs || activeRunId !== before.activeRunId) {
      recentRunIds = reconcileRecentRunIds(recentRunIds, runs, activeRunId);
      const mounted = before.mounted.map((run) => run.runId);
      // Only its page shows a message that the store may lack, and looks for it.
      const held = before.mounted.flatMap(({ runId, activity }) =>
        activity.holdsPage > 0 || activity.awaitsHelpers || outboxes.get(runId)?.hasDoubts() ? runId : [],
      );
      next.mounted = mountedChatRuns(runs, activeRunId, recentRunIds, new Set(mounted), held);
    }
    const unseen = before.runs.flatMap((run) =>
      run.unseen && run.sessionId && !runs.some(({ runId }) => runId === run.runId) ? [run.sessionId] : [],
    );
    if (unseen.length > 0) next.unseenSessions = new Set([...next.unseenSessions, ...unseen]);
    store.set(next);
    for (const run of before.runs) if (!find(run.runId) && !putAside.has(run.runId)) discard(run);
  }

  function discard({ runId, activity, profile, sessionId }: ChatRun): void {
    // What a tab sent that was closed to finish by itself is still to be carried out.
    const left = activity.backgroundClosed ? [] : (outboxes.get(runId)?.leave() ?? []);
    doubted = [...doubted, ...left.map((message) => ({ ...message, profile, sessionId }))];
    outboxes.delete(runId);
    drafts.closeRun(runId);
    scrollPositions.delete(runId);
  }

  function patch(runId: string, fields: Partial<ChatRun>): void {
    const run = find(runId);
    const changed = Object.entries(fields).some(([name, value]) => run && Reflect.get(run, name) !== value);
    if (changed) change({ runs: patchRun(store.get().runs, runId, fields) });
  }

  function forgetUnseen(sessionId: string | null): void {
    const { unseenSessions } = store.get();
    if (sessionId === null || !unseenSessions.has(sessionId)) return;
    change({ unseenSessions: new Set([...unseenSessions].filter((id) => id !== sessionId)) });
  }

  const find = (runId: string) => store.get().runs.find((run) => run.runId === runId);
  const draftOf = (run: ChatRun): DraftBinding => drafts.bindRun(run.runId, run.profile);

  /** What the tab has sent. It outlives the tab's page, as the draft does. */
  function outboxOf(runId: string): Outbox {
    const made = outboxes.get(runId);
    if (made) return made;
    const outbox = createOutbox(runId, () => {
      const run = find(runId);
      const open = store.get().runs.flatMap(({ sessionId }) => sessionId ?? []);
      const known = [...new Set([...open, ...listed])];
      return {
        profile: run?.profile ?? 'default',
        sessionId: run?.sessionId ?? null,
        choices: run?.activity.choices,
        draft: run && draftOf(run),
        known,
      };
    });
    outboxes.set(runId, outbox);
    const own = takeDoubted(find(runId)?.sessionId ?? null);
    outbox.adopt(own, 'in-doubt');
    return outbox;
  }

  /** What a closed tab of this conversation left. Whoever opens it again goes on looking for that. */
  function takeDoubted(sessionId: string | null): KeptMessage[] {
    const { own = [], others = [] } = Object.groupBy(doubted, (message) =>
      sessionId !== null && message.sessionId === sessionId ? 'own' : 'others',
    );
    doubted = others;
    return own;
  }

  /** The run with `draftOccupied` as its drafts stand now, which decisions on blank tabs need fresh. */
  function withDraftOccupancy(run: ChatRun): ChatRun {
    const draftOccupied = [draftOf(run).read(), ...drafts.leftOf(run)].some(hasContent);
    return draftOccupied === (run.draftOccupied ?? false) ? run : { ...run, draftOccupied };
  }

  return {
    drafts,
    stops,
    inputFocus,
    scrollPositions,
    typedAhead,
    view: store.get,
    subscribe: store.subscribe,
    change,
    patch,
    forgetUnseen,
    find,
    draftOf,
    outboxOf,
    takeDoubted,
    withDraftOccupancy,
    putAside,
    discard,
    isMounted: (runId: string) => store.get().mounted.some((run) => run.runId === runId),
  };
}
