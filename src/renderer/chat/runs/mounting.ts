import { type ChatRun, isScratchRun } from './run.ts';

/** Idle tabs that keep a live page beside the active and the busy ones. */
const RECENT_IDLE_CHAT_MOUNT_LIMIT = 2;

/** The ids of existing runs, most recently active first. */
export function reconcileRecentRunIds(
  recent: readonly string[],
  runs: readonly ChatRun[],
  activeRunId: string,
): string[] {
  const existing = new Set(runs.map((run) => run.runId));
  return [...new Set([activeRunId, ...recent])].filter((id) => existing.has(id));
}

/**
 * The runs that have a live page: the active one, every busy one, each begun chat that isn't stored yet, those that are
 * `held`, and a few idle ones that were active last.
 */
export function mountedChatRuns(
  runs: readonly ChatRun[],
  activeRunId: string,
  recent: readonly string[],
  mountedBefore: ReadonlySet<string>,
  held: readonly string[],
  idleLimit: number = RECENT_IDLE_CHAT_MOUNT_LIMIT,
): ChatRun[] {
  const byId = new Map(runs.map((run) => [run.runId, run]));
  const mounted = new Set([activeRunId, ...held]);
  for (const run of runs) {
    if (run.loading || run.voiceHistoryHeld || run.activity.backgroundClosed || isOnlyHere(run, mountedBefore))
      mounted.add(run.runId);
  }

  let room = Math.max(0, idleLimit);
  const candidates = [...recent, ...runs.map((run) => run.runId).reverse()];
  for (const id of candidates) {
    if (room === 0) break;
    const run = byId.get(id);
    if (!run || mounted.has(id) || mustReadHistory(run, mountedBefore)) continue;
    mounted.add(id);
    room -= 1;
  }
  return runs.filter((run) => mounted.has(run.runId));
}

/** Nothing else keeps a command's answer there, nor the default model that was in force when the words were typed. */
function isOnlyHere(run: ChatRun, mountedBefore: ReadonlySet<string>): boolean {
  return run.sessionId === null && mountedBefore.has(run.runId) && !isScratchRun(run);
}

/** The page of such a run could show nothing until its history is read again. */
function mustReadHistory(run: ChatRun, mountedBefore: ReadonlySet<string>): boolean {
  return run.sessionId !== null && !run.seed && !mountedBefore.has(run.runId);
}
