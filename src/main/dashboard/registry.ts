import type { ChildProcess } from 'node:child_process';
import type { DashboardConnection } from '../../shared/dashboard/status.ts';
import type { GivenSettings, RuntimeCredentialIdentity } from '../cloud/index.ts';
import type { FoundAtStart } from './route-needs.ts';
import type { LauncherIdentity } from './windows-server.ts';

/** A dashboard server that this application started. */
export interface ManagedDashboard {
  readonly proc: ChildProcess;
  readonly connection: DashboardConnection;
  /** Only a server that was proved ready is handed to anybody. */
  ready: boolean;
  /** The relay's token in its environment, and everything else that it was given. */
  readonly givenRelayToken: string | null;
  readonly runtimeIdentity: RuntimeCredentialIdentity;
  readonly found: FoundAtStart;
  readonly settings: GivenSettings | undefined;
  /** Signs the first prompt of a conversation; never leaves this process but to the server itself. */
  readonly desktopInitiatorKey: Buffer | null;
  /** Data root and profile home at its start. */
  readonly identityRoot: string;
  readonly profileHome: string;
  /** Resolves once the server has ended, and the workers that it left by ending on its own. */
  readonly workersEnded: Promise<void>;
  /** Windows starts a launcher, which may start the server proper. */
  launcherIdentity?: LauncherIdentity;
  serveIdentity?: { pid: number; startTime: number };
}

export type DashboardRegistry = ReturnType<typeof createDashboardRegistry>;

/** The servers by profile, and the queue of starts for each profile. */
export function createDashboardRegistry() {
  const entries = new Map<string, ManagedDashboard>();
  const startTails = new Map<string, Promise<void>>();

  function add(key: string, entry: ManagedDashboard): void {
    entries.set(key, entry);
    const forget = () => remove(key, entry);
    entry.proc.once('exit', forget).on('error', forget);
  }

  /** A late call for a replaced server leaves its successor alone. */
  function remove(key: string, entry: ManagedDashboard): void {
    if (entries.get(key) === entry) entries.delete(key);
  }

  function live(key: string): ManagedDashboard | undefined {
    const entry = entries.get(key);
    if (!entry || !dashboardProcessHasExited(entry.proc)) return entry;
    remove(key, entry);
    return undefined;
  }

  /** Runs the start once every earlier one of the profile has settled; profiles don't wait for each other. */
  function serializeDashboardStart<T>(key: string, start: () => Promise<T>): Promise<T> {
    const started = (startTails.get(key) ?? Promise.resolve()).then(start);
    const settle = () => {
      if (startTails.get(key) === tail) startTails.delete(key);
    };
    const tail: Promise<void> = started.then(settle, settle);
    startTails.set(key, tail);
    return started;
  }

  return {
    add,
    remove,
    live,
    serializeDashboardStart,
    keys: () => [...entries.keys()].filter(live),
    /** By profile, what each server read at its start. */
    givenSettings: () => [...entries.keys()].map((key) => ({ profile: key, settings: live(key)?.settings })),
    /** Without a key: whether any profile's server is being started. */
    isStarting: (key?: string) => (key === undefined ? startTails.size > 0 : startTails.has(key)),
  };
}

export function dashboardProcessHasExited(proc: Pick<ChildProcess, 'exitCode' | 'signalCode'>): boolean {
  return proc.exitCode !== null || proc.signalCode !== null;
}
