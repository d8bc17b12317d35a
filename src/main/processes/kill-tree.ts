import { setTimeout as wait } from 'node:timers/promises';
import { listProcesses, type ProcessRow, survivorsOf } from './process-table.ts';

export interface ProcessOps {
  listProcs(): Promise<ProcessRow[] | null>;
  /** A process that is already gone is no error. */
  kill(pid: number, signal: 'SIGTERM' | 'SIGKILL'): void;
  sleep(ms: number): Promise<unknown>;
}

export const psProcessOps: ProcessOps = {
  listProcs: listProcesses,
  kill(pid, signal) {
    try {
      process.kill(pid, signal);
    } catch {
      // Gone, or not ours: the next listing tells which.
    }
  },
  sleep: (ms) => wait(ms),
};

export interface KillOptions {
  graceMs?: number;
  pollMs?: number;
  maxWaitMs?: number;
}

interface WorkerKill {
  getDashboardPids(): readonly number[];
  /** The owner's own way to stop them; called once, whatever the listing gave. */
  stopDashboards(): void;
  stillMeant?(pid: number): Promise<boolean>;
  ops: ProcessOps;
}

/** Ends processes with everything they started. `clean` says that none of them is left. */
export async function orchestrateWorkerKill(
  { getDashboardPids, stopDashboards, stillMeant, ops }: WorkerKill,
  options?: KillOptions,
): Promise<{ clean: boolean }> {
  const roots = getDashboardPids();
  if (roots.length === 0) {
    stopDashboards();
    return { clean: true };
  }
  // Listed while the roots live: afterwards nobody could tell whose children their workers were.
  const listed = await ops.listProcs();
  stopDashboards();
  if (!listed) return { clean: false };
  // Asked after the listing: a root that is still the one meant was so when it was listed.
  const answers = stillMeant && (await Promise.all(roots.map(stillMeant)));
  const meant = roots.filter((_, index) => answers?.[index] ?? true);
  const pids = new Set([...meant, ...collectDescendants(meant, listed)]);
  const byPid = new Map(listed.map((row) => [row.pid, row]));
  const targets = [...pids].map((pid) => byPid.get(pid)).filter((row) => row !== undefined);
  const { clean } = await killChatWorkers(targets, ops, options);
  return { clean };
}

/** Everything below the roots, nearest first. */
export function collectDescendants(
  roots: readonly number[],
  rows: readonly Pick<ProcessRow, 'pid' | 'ppid'>[],
): number[] {
  const children = Map.groupBy(rows, (row) => row.ppid);
  const seen = new Set(roots);
  // A set is walked in the order of entry, what is added on the way included.
  for (const pid of seen) for (const child of children.get(pid) ?? []) seen.add(child.pid);
  return [...seen].slice(new Set(roots).size);
}

/** Asks the processes to end, and makes those end that don't. */
export async function killChatWorkers(
  targets: readonly ProcessRow[],
  ops: ProcessOps,
  { graceMs = 300, pollMs = 100, maxWaitMs = 2000 }: KillOptions = {},
): Promise<{ clean: boolean; killed: number[] }> {
  const killed = targets.map(({ pid }) => pid);
  if (targets.length === 0) return { clean: true, killed };
  let survivors: readonly ProcessRow[] = [];
  const allGoneAfter = async (ms: number) => {
    await ops.sleep(ms);
    const listed = await ops.listProcs();
    // Without a listing nobody is signalled again: by now another process may have the pid.
    survivors = listed ? survivorsOf(targets, listed) : [];
    return listed !== null && survivors.length === 0;
  };

  for (const pid of killed) ops.kill(pid, 'SIGTERM');
  // Looks in between, so that nobody waits long for processes that end at once.
  for (let left = graceMs; left > 0; left -= pollMs) {
    if (await allGoneAfter(Math.min(pollMs, left))) return { clean: true, killed };
  }
  for (let pass = Math.max(1, Math.ceil(maxWaitMs / pollMs)); pass > 0; pass--) {
    for (const { pid } of survivors) ops.kill(pid, 'SIGKILL');
    if (await allGoneAfter(pollMs)) return { clean: true, killed };
  }
  return { clean: false, killed };
}
