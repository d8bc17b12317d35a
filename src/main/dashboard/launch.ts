import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { homedir } from 'node:os';
import type { DashboardConnection, DashboardStatus } from '../../shared/dashboard-connection.ts';
import { injectDashboardRuntimeSnapshot, type ManagedRouteOverride } from '../cloud/index.ts';
import {
  enginePaths,
  getEnhancedPath,
  HIDDEN_SUBPROCESS_OPTIONS,
  ostrelCliArgs,
  PYTHON_UTF8_ENV,
  profileHome,
} from '../engine-files/index.ts';
import { gatewayOwnershipProbe } from '../gateway/index.ts';
import { redactInstallerText, setBackendSelfCheck } from '../install/index.ts';
import type { RootLease } from '../roots/index.ts';
import { recordServer } from './leftover.ts';
import { dashboardLogPath, withLogFile } from './log-file.ts';
import { buildLocalDashboardCliArgs, dashboardHasPrebuiltWebDist, webDistFolder } from './program.ts';
import { waitForDashboardReady } from './readiness.ts';
import { type DashboardRegistry, dashboardProcessHasExited, type ManagedDashboard } from './registry.ts';
import { dashboardWsUrl, probeDashboardWebSocket } from './requests.ts';
import { launcherIdentity } from './windows-server.ts';

export interface LaunchParts {
  registry: DashboardRegistry;
  /** Adds the key for first prompts to the environment, when the engine may be trusted with one. */
  prepareFirstSubmit(env: NodeJS.ProcessEnv): Buffer | null;
  /** Ends the server with everything it started; resolves when they are gone or can't be made to go. */
  endServer(entry: ManagedDashboard): Promise<{ clean: boolean }>;
  /** How long a server may take until it answers, when its web interface is there already. */
  readyLimitMs: number;
}

export interface Launch {
  key: string;
  port: number;
  override: ManagedRouteOverride | undefined;
  /** True while the caller still wants the server, and the engine's program is the one that it was started from. */
  current: RootLease;
}

const READY_AND_BUILT_LIMIT_MS = 180_000;

/** Starts a server and proves it ready. When that fails, nothing of it is left once this settles. */
export async function launchDashboard(parts: LaunchParts, { key, port, override, current }: Launch) {
  const { registry } = parts;
  const profile = key === 'default' ? undefined : key;
  const logPath = dashboardLogPath(profile);
  const prebuilt = dashboardHasPrebuiltWebDist();
  const token = randomBytes(24).toString('hex');
  const args = ostrelCliArgs(buildLocalDashboardCliArgs(profile, port, { skipBuild: prebuilt }));

  const failed = (error: unknown): DashboardStatus => {
    setBackendSelfCheck(current, { startup: 'failed' });
    const reason = redactInstallerText(error instanceof Error ? error.message : String(error));
    return { supported: true, running: false, startupFailed: current(), logPath, error: reason };
  };

  let entry: ManagedDashboard;
  try {
    const env = serverEnvironment(token, prebuilt);
    const given = injectDashboardRuntimeSnapshot(env, key, override);
    const desktopInitiatorKey = parts.prepareFirstSubmit(env);
    const proc = withLogFile(logPath, (log) =>
      spawn(enginePaths.OSTREL_PYTHON, args, {
        ...HIDDEN_SUBPROCESS_OPTIONS,
        cwd: enginePaths.OSTREL_REPO,
        env,
        stdio: ['ignore', log, log],
        // A group of its own: Ctrl+C in the terminal is for the application, which then ends its servers in order.
        detached: process.platform !== 'win32',
      }),
    );
    const baseUrl = `http://127.0.0.1:${port}`;
    const connection: DashboardConnection = {
      baseUrl,
      wsUrl: dashboardWsUrl(baseUrl, token),
      token,
      mode: 'local',
      ...(profile && { profile }),
      ...(proc.pid && { pid: proc.pid }),
      port,
      logPath,
    };
    entry = {
      proc,
      connection,
      ready: false,
      ...given,
      desktopInitiatorKey,
      identityRoot: enginePaths.OSTREL_HOME,
      profileHome: profileHome(profile),
    };
  } catch (error) {
    return failed(error);
  }

  registry.add(key, entry);
  if (process.platform === 'win32' && entry.proc.pid) {
    const { identityRoot: root, profileHome: home } = entry;
    const launched = { pid: entry.proc.pid, python: enginePaths.OSTREL_PYTHON, args, root, home };
    entry.launcherIdentity = launcherIdentity(launched, gatewayOwnershipProbe);
  }
  const exit = watchExit(entry.proc);
  try {
    await recordServer(entry);
    const limit = prebuilt ? parts.readyLimitMs : READY_AND_BUILT_LIMIT_MS;
    await exit.before(waitForDashboardReady(entry.connection, limit, exit.seen));
    await exit.before(probeDashboardWebSocket(entry.connection, 5000));
    if (exit.seen() || registry.live(key) !== entry || !current()) {
      throw new Error('Quorvel dashboard stopped before startup was confirmed');
    }
  } catch (error) {
    const status = failed(error);
    await parts.endServer(entry);
    registry.remove(key, entry);
    return status;
  } finally {
    exit.stop();
  }
  entry.ready = true;
  setBackendSelfCheck(current, { startup: 'started' });
  return { supported: true, running: true, connection: entry.connection, logPath } satisfies DashboardStatus;
}

function serverEnvironment(token: string, prebuilt: boolean): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = {
    ...process.env,
    ...PYTHON_UTF8_ENV,
    PATH: getEnhancedPath(),
    HOME: process.env.HOME || homedir(),
    OSTREL_HOME: enginePaths.OSTREL_HOME,
    OSTREL_DASHBOARD_SESSION_TOKEN: token,
    OSTREL_DESKTOP: '1',
    ...(prebuilt && { OSTREL_WEB_DIST: webDistFolder() }),
  };
  delete env.OSTREL_DESKTOP_TERMINAL;
  return env;
}

/** Makes the wait for a server end with the server. */
function watchExit(proc: ChildProcess) {
  const { promise: ended, reject } = Promise.withResolvers<never>();
  ended.catch(() => {}); // nobody may be waiting at that moment
  const onExit = (code: number | null, signal: NodeJS.Signals | null) =>
    reject(new Error(`Quorvel dashboard exited before ready (${signal ?? code})`));
  let failedToStart = false;
  const onError = (error: Error) => {
    failedToStart = true;
    reject(error);
  };
  proc.once('exit', onExit).once('error', onError);
  return {
    seen: () => failedToStart || dashboardProcessHasExited(proc),
    before: <T>(step: Promise<T>) => Promise.race([step, ended]),
    stop: () => void proc.off('exit', onExit).off('error', onError),
  };
}
