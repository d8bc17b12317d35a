import type { ConnectionScope } from '../drafts/index.ts';
import type { ChatRun } from '../runs/index.ts';
import { createArrival } from './arrival.ts';
import { createAttention } from './attention.ts';
import { createClosing } from './closing.ts';
import { createGivingBack } from './giving-back.ts';
import { createLeaving } from './leaving.ts';
import { createOpenTabs } from './open-tabs.ts';
import { createReports } from './reports.ts';
import { createSelection } from './selection.ts';
import { createTabsState } from './state.ts';
import type { ChatTabsDeps } from './types.ts';

/** The chat tabs of the window: what is open, what is chosen, and how both change. */
export type ChatTabs = ReturnType<typeof createChatTabs>;

export function createChatTabs(deps: ChatTabsDeps) {
  const state = createTabsState('default');
  const selection = createSelection(state, deps);
  const leaving = createLeaving(state, deps, selection);
  const arrival = createArrival(state, selection);
  const { view, subscribe, drafts, draftOf, outboxOf, scrollPositions } = state;
  return {
    view,
    subscribe,
    /** The connection decides which drafts the tabs show, and what was chosen for them. */
    drafts: {
      identifyConnection: (scope: ConnectionScope) => drafts.identifyConnection(scope),
      invalidatePreparations: () => drafts.invalidatePreparations(),
      changeConnection(scope?: ConnectionScope): void {
        const before = drafts.generation;
        drafts.changeConnection(scope);
        for (const { activity } of view().runs) activity.changeConnection(before, drafts.generation);
        state.change({}); // Every page gets another handle on its draft.
      },
    },
    draftOf,
    outboxOf,
    scrollPositions,
    ...selection,
    ...createReports(state, deps, selection.handleActivateRun),
    ...createAttention(state),
    ...leaving,
    ...createClosing(state, deps, leaving),
    ...createGivingBack(state, deps, arrival),
    ...createOpenTabs(state, deps, arrival),
    /** The pages of these runs stand and have taken their first rows. */
    dropSeeds(mounted: readonly ChatRun[]): void {
      for (const { runId, seed } of mounted) {
        if (seed && state.find(runId)?.seed === seed) state.patch(runId, { seed: undefined, earlier: undefined });
      }
    },
  };
}
