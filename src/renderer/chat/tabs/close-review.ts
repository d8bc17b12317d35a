/*
 * Turns a set of tab ids into a snapshot of what closing them would cost: counts of running work,
 * drafts, voice and queued messages, with two JSON fingerprints. A snapshot is taken when closing
 * is asked for and another when it is confirmed, and comparing the fingerprints tells whether the
 * tabs changed in between.
 */
import type { ChatRun, TabCloseDecision } from '../runs/index.ts';
import type { TabsState } from './state.ts';
import type { CloseReview } from './types.ts';

export const asksFirst = ({ running, drafts, voice, queued }: CloseReview) => running + drafts + voice + queued > 0;

/** What closing these tabs would cost, as of now. */
export function reviewClose(
  state: TabsState,
  decideClose: (run: ChatRun) => TabCloseDecision,
  { ids, batch, revised }: Pick<CloseReview, 'ids' | 'batch' | 'revised'>,
): CloseReview {
  // Unknown ids and tabs that already went on in the background drop out, so the result may hold
  // fewer ids than were asked for.
  const runs = state.view().runs.filter((run) => ids.includes(run.runId) && !run.activity.backgroundClosed);
  const tabs = runs.map((run) => ({ run, ...decideClose(run) }));
  const running = tabs.filter((tab) => tab.stop);
  // Revisions and queued ids go in beside the run id, so a new draft revision changes the
  // fingerprint even while the counts stay equal.
  const content = tabs
    .filter((tab) => tab.discardDraft || tab.discardVoice || tab.queuedCount > 0)
    .map(({ run }) => [
      run.runId,
      state.draftOf(run).read()?.revision,
      run.voiceCloseRevision,
      state.stops.get(run.runId)?.readWork().queuedIds,
    ]);
  // Only a single close captures a way to stop, and it is bound to the first running tab at this
  // moment.
  return {
    ids: runs.map((run) => run.runId),
    batch,
    revised,
    revision: JSON.stringify([running.map(({ run }) => run.runId), content]),
    contentRevision: JSON.stringify(content),
    running: running.length,
    drafts: tabs.filter((tab) => tab.discardDraft).length,
    voice: tabs.filter((tab) => tab.discardVoice).length,
    queued: tabs.reduce((sum, tab) => sum + tab.queuedCount, 0),
    stop: batch ? undefined : running[0] && state.stops.get(running[0].run.runId)?.captureStop?.(),
  };
}
