import { type DraftBinding, DraftRuntime, hasContent } from '../drafts/index.ts';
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
import type { RestoreRequest } from './types.ts';

/** What the window shows of the tabs; a new record after every change. */
export interface TabsView {
  /** All runs in tab order, also those whose tab was closed while their work went on. */
  readonly runs: readonly ChatRun[];
  readonly activeRunId: string;
  /** The runs that have a live page. */
  readonly mounted: readonly ChatRun[];
  /** History that couldn't be read. */
  readonly restoreError: RestoreRequest | null;
  readonly restoringRunId: string | null;
  readonly resumingSessionId: string | null;
}

export type TabsState = ReturnType<typeof createTabsState>;

/** The tabs and what belongs to each. Every change counts at once, for whoever asks next. */
export function createTabsState(profile: string) {
  const first = mintRun(profile);
  let recentRunIds: readonly string[] = [first.runId];
  let view: TabsView = {
    runs: [first],
    activeRunId: first.runId,
    mounted: [first],
    restoreError: null,
    restoringRunId: null,
    resumingSessionId: null,
  };
  const listeners = new Set<() => void>();
  /** How each page tells of the work that closing its tab would touch. */
  const stops = new Map<string, () => TabCloseWork>();
  const inputFocus = createInputFocus(first.runId);
  const scrollPositions = new Map<string, ChatScrollPosition>();
  const drafts = new DraftRuntime((runId, draftOccupied) => patch(runId, { draftOccupied }));

  function change(next: Partial<TabsView>): void {
    const before = view;
    view = { ...view, ...next };
    if (view.runs !== before.runs || view.activeRunId !== before.activeRunId) reconcile(before.runs);
    for (const listener of listeners) listener();
  }

  function reconcile(before: readonly ChatRun[]) {
    const { runs, activeRunId } = view;
    const left = new Set(runs.map((run) => run.runId));
    for (const { runId } of before) {
      if (left.has(runId)) continue;
      drafts.closeRun(runId);
      scrollPositions.delete(runId);
    }
    recentRunIds = reconcileRecentRunIds(recentRunIds, runs, activeRunId);
    const mountedBefore = new Set(view.mounted.map((run) => run.runId));
    view = { ...view, mounted: mountedChatRuns(runs, activeRunId, recentRunIds, mountedBefore) };
  }

  function patch(runId: string, fields: Partial<ChatRun>): void {
    const run = find(runId);
    const changed = Object.entries(fields).some(([name, value]) => run && Reflect.get(run, name) !== value);
    if (changed) change({ runs: patchRun(view.runs, runId, fields) });
  }

  const find = (runId: string) => view.runs.find((run) => run.runId === runId);
  const draftOf = (run: ChatRun): DraftBinding => drafts.bindRun(run.runId, run.profile);

  /** The run with `draftOccupied` as the draft stands now: decisions on blank tabs and closing need it fresh. */
  function withDraftOccupancy(run: ChatRun): ChatRun {
    const draftOccupied = hasContent(draftOf(run).read());
    return draftOccupied === (run.draftOccupied ?? false) ? run : { ...run, draftOccupied };
  }

  return {
    drafts,
    stops,
    inputFocus,
    scrollPositions,
    view: (): TabsView => view,
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    change,
    patch,
    find,
    draftOf,
    withDraftOccupancy,
    isMounted: (runId: string) => view.mounted.some((run) => run.runId === runId),
  };
}
