import { type DraftBinding, hasContent } from '../drafts/index.ts';
import { type ChatRun, isScratchRun } from '../runs/index.ts';
import type { createSelection } from './selection.ts';
import type { TabsState } from './state.ts';

/** Brings the user, who sees a blank tab so far, to what earlier pages left them. */
export function createArrival(state: TabsState, selection: ReturnType<typeof createSelection>) {
  const isBlank = (run: ChatRun) => isScratchRun(state.withDraftOccupancy(run));

  /** Where the user was put last, and not by their own choice. */
  let at = { runId: state.view().activeRunId, choice: selection.chosen(), blank: true };

  /** What was sent counts as well as what is typed. */
  const isUsed = (run: ChatRun) =>
    hasContent(state.draftOf(run).read()) || (at.blank && (run.hasRows || run.loading || run.activity.dispatching > 0));

  return {
    isBlank,

    /** By message: the draft in which the words of one that came back stand already, until the message is there too. */
    holders: new Map<string, DraftBinding>(),

    add(run: ChatRun): ChatRun {
      state.change({ runs: [...state.view().runs, run] });
      return run;
    },

    /**
     * Shows the tab, unless the user has begun something, be it while its history is read: the rest of a word would land
     * in another chat. `filled` are those whose drafts aren't theirs.
     */
    async show(runId: string, filled: readonly ChatRun[] = []): Promise<void> {
      const shown = state.find(at.runId);
      const isFilled = filled.some((run) => run.runId === at.runId);
      function hasBegun(): boolean {
        const now = state.find(at.runId);
        return !isFilled && now !== undefined && isUsed(now);
      }
      if (!shown || hasBegun() || runId === at.runId || selection.chosen() !== at.choice) return;
      await selection.handleActivateRun(runId, () => !hasBegun());
      if (state.view().activeRunId !== runId) return;
      at = { runId, choice: selection.chosen(), blank: false };
      const left = state.find(shown.runId);
      if (left && isBlank(left)) state.change({ runs: state.view().runs.filter((run) => run !== left) });
    },
  };
}
