import type { QueueView } from '../requests/index.ts';
import type { DashboardTransportView } from '../transport/index.ts';

/** What a tab is at. Where several hold, it is the first of these. */
export type Work =
  /** The agent waits for the user's answer or leave. */
  | 'asking'
  | 'answering'
  /** The user stopped a turn, which the engine hasn't ended yet. */
  | 'stopping'
  | 'sending'
  /** A side question or a compression is under way. */
  | 'aside'
  /** Messages wait, and nothing else happens. */
  | 'queued'
  /** They wait for the user's word. */
  | 'held'
  | 'none';

interface WorkSigns {
  /** A turn of this tab runs, on either road. */
  loading: boolean;
  /** The legacy road's turn waits for the user. */
  legacyAsks: boolean;
  engine: DashboardTransportView;
  queue: QueueView;
  /** Requests being handed to the engine at this moment. */
  dispatching: number;
}

/** The one answer to "is this tab at work?": for its queue, its tab, its closing and the main process. */
export function workOf({ loading, legacyAsks, engine, queue, dispatching }: WorkSigns): Work {
  if (legacyAsks || engine.question !== null || engine.approval !== null || engine.secret !== null) return 'asking';
  if (loading) return 'answering';
  if (engine.engineRunning) return 'stopping';
  if (queue.dispatching || queue.owned + queue.offered.length > 0 || dispatching > 0) return 'sending';
  if (engine.backgroundPending) return 'aside';
  if (queue.entries.length === 0) return 'none';
  return queue.stuck || engine.queueParked ? 'held' : 'queued';
}

/** Whether anything goes on without the user. What is held is kept, whatever ends. */
export const isBusy = (work: Work): boolean => work !== 'held' && work !== 'none';

/** A turn is under way: what else is to be sent waits for its end. */
export const isInTurn = (work: Work): boolean => work === 'asking' || work === 'answering';
