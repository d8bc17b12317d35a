import type { ChildProcess } from 'node:child_process';
import type { DashboardStatus } from '../../shared/dashboard/status.ts';
import { redactInstallerText, setBackendSelfCheck } from '../engine-state/index.ts';
import { findRuinedStore } from '../history/index.ts';
import type { RootLease } from '../roots/index.ts';
import { dashboardLogPath } from './log-file.ts';
import { dashboardHasPrebuiltWebDist } from './program.ts';
import { waitForDashboardReady } from './readiness.ts';
import { type DashboardRegistry, dashboardProcessHasExited, type ManagedDashboard } from './registry.ts';
import { probeDashboardWebSocket } from './requests.ts';
import { prepareServer, type ServerOrder } from './spawn.ts';

export interface LaunchParts {
  registry: DashboardRegistry;
  prepareFirstSubmit: ServerOrder['prepareFirstSubmit'];
  /** Ends the server with everything it started; resolves when they are gone or can't be made to go. */
  endServer(entry: ManagedDashboard): Promise<{ clean: boolean }>;
  /** How long a server may take until it answers. */
  readyLimitMs: number;
}

interface Launch extends Pick<ServerOrder, 'key' | 'port' | 'override' | 'finish'> {
  /** True while the caller still wants the server, and the engine's program is the one that it was started from. */
  current: RootLease;
  /** Why the engine couldn't be patched. It is told only with a failure, which it may explain. */
  warning?: string;
}

/** Starts a server and proves it ready. When that fails, nothing of it is left once this settles. */
export async function launchDashboard(
  parts: LaunchParts,
  { current, warning, ...launch }: Launch,
): Promise<DashboardStatus> {
  const { registry, endServer, prepareFirstSubmit } = parts;
  const { key } = launch;
  const prebuilt = dashboardHasPrebuiltWebDist();
  const logPath = dashboardLogPath(key);
  const start = prepareServer({ ...launch, logPath, prebuilt, prepareFirstSubmit });

  let entry: ManagedDashboard | undefined;
  try {
    entry = start();
    registry.add(key, entry);
    await proveReady(entry, parts.readyLimitMs);
    if (registry.live(key) !== entry || !current()) {
      throw new Error('Quorvel dashboard stopped before startup was confirmed');
    }
    entry.ready = true;
    setBackendSelfCheck(current, { startup: 'started' });
    return { supported: true, running: true, connection: entry.connection, logPath };
  } catch (failure) {
    // Asked now: ending the server takes a while, in which the caller may lose interest.
    const startupFailed = current();
    setBackendSelfCheck(current, { startup: 'failed' });
    if (entry) {
      const { clean } = await endServer(entry);
      if (clean) await entry.workersEnded;
      registry.remove(key, entry);
    }
    const reason = failure instanceof Error ? failure.message : String(failure);
    const error = redactInstallerText(warning ? `${reason}; compatibility: ${warning}` : reason);
    console.warn('[dashboard] not started:', key, error);
    const ruinedStore = startupFailed && findRuinedStore(key);
    return { supported: true, running: false, startupFailed, logPath, error, ...(ruinedStore && { ruinedStore }) };
  }
}

/** Rejects as soon as the server ends. */
export async function proveReady(entry: ManagedDashboard, limitMs: number): Promise<void> {
  const exit = watchExit(entry.proc);
  try {
    await exit.before(waitForDashboardReady(entry, limitMs, exit.seen));
    await exit.before(probeDashboardWebSocket(entry.connection, limitMs));
  } finally {
    exit.stop();
  }
}

function watchExit(proc: ChildProcess) {
  const { promise: ended, reject } = Promise.withResolvers<never>();
  ended.catch(() => {}); // nobody may be waiting at that moment
  const onExit = (code: number | null, signal: NodeJS.Signals | null) =>
    reject(new Error(`Quorvel dashboard exited before ready (${signal ?? code})`));
  proc.once('exit', onExit).once('error', reject);
  return {
    seen: () => dashboardProcessHasExited(proc),
    /** The end comes first: it is the reason why a step failed at the same time. */
    before: <T>(step: Promise<T>) => Promise.race([ended, step]),
    stop: () => void proc.off('exit', onExit).off('error', reject),
  };
}
