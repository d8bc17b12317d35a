import type { ChatRun } from './run.ts';

/** What a chat page says about the work that closing its tab would touch. */
export interface TabCloseWork {
  /** A turn runs that a stop could end. */
  running: boolean;
  otherWork: boolean;
  /** Such a turn would end with Quorvel. */
  endsWithQuorvel?: boolean;
  /** Request ids of the waiting messages, in order. */
  queuedIds: readonly string[];
}

export interface TabCloseDecision {
  single: 'blocked' | 'confirm' | 'direct';
  /** A close of many tabs may take this one. */
  batch: boolean;
  restoring: boolean;
  /** Running work would be stopped, or go on in the background. */
  stop: boolean;
  discardDraft: boolean;
  discardVoice: boolean;
  queuedCount: number;
}

export interface TabCloseOptions {
  restoring?: boolean;
  /** The caller itself carries out this run's close. */
  reserved?: boolean;
  /** The run's work belongs to the present connection, so that stopping it means something. */
  stopCurrent?: boolean;
  work?: TabCloseWork;
}

/** What pressing "close" on a tab does. Work that would be lost is asked about first. */
export function tabCloseDecision(
  run: ChatRun,
  { restoring = false, reserved = false, stopCurrent = true, work }: TabCloseOptions = {},
): TabCloseDecision {
  const queuedCount = work?.queuedIds.length ?? 0;
  // What the page itself has sent is known, be it that the tabs or the engine haven't heard of it yet.
  const stop = stopCurrent && (work?.otherWork || (!run.closeUnknown && (work?.running || isBusyWithout(run, work))));
  const blocked = run.activity.backgroundClosed || (run.activity.closing && !reserved);
  const discardDraft = run.draftOccupied === true;
  const discardVoice = run.voiceHistoryHeld === true;
  const losesWork = stop || discardDraft || discardVoice || queuedCount > 0;
  return {
    single: blocked ? 'blocked' : losesWork ? 'confirm' : 'direct',
    batch: !blocked,
    restoring,
    stop,
    discardDraft,
    discardVoice,
    queuedCount,
  };
}

function isBusyWithout(run: ChatRun, work?: TabCloseWork): boolean {
  const onlyQueued = work !== undefined && work.queuedIds.length > 0 && !work.otherWork;
  return run.loading && !onlyQueued;
}

/** The tab that takes over from the active one: its right neighbour, else the nearest on the left. */
export function nextRunAfterClose(
  runs: readonly ChatRun[],
  activeRunId: string,
  closing: ReadonlySet<string>,
): ChatRun | undefined {
  const active = runs.findIndex((run) => run.runId === activeRunId);
  const stays = (run: ChatRun) => !closing.has(run.runId);
  return runs.slice(active + 1).find(stays) ?? runs.slice(0, Math.max(active, 0)).findLast(stays);
}

export type BatchCloseMode = 'others' | 'right' | 'all' | 'ended';

/** By run: the conversation of which the store said that it has ended for good. */
export type FinishedHistory = ReadonlyMap<string, { profile: string; sessionId: string }>;

/** The tabs that a close of many takes, seen from the tab `anchorId`. */
export function batchCloseTargets(
  runs: readonly ChatRun[],
  anchorId: string,
  mode: BatchCloseMode,
  decide: (run: ChatRun) => TabCloseDecision,
  finished?: FinishedHistory,
): ChatRun[] {
  const anchor = runs.findIndex((run) => run.runId === anchorId);
  if (anchor === -1) return [];
  return runs.filter((run, place) => {
    const proof = finished?.get(run.runId);
    const ended = proof?.profile === run.profile && proof.sessionId === run.sessionId;
    return { others: place !== anchor, right: place > anchor, all: true, ended }[mode] && decide(run).batch;
  });
}
