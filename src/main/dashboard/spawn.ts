import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { closeSync } from 'node:fs';
import { homedir } from 'node:os';
import {
  injectDashboardRuntimeSnapshot,
  type ManagedRouteOverride,
  type RuntimeSnapshot,
  settingsToGive,
} from '../cloud/index.ts';
import { addCommandSecrets, engineEnvironment, type FinishEnvironment, ostrelCliArgs } from '../engine-files/index.ts';
import { HIDDEN_SUBPROCESS_OPTIONS } from '../processes/index.ts';
import { enginePaths, profileHome } from '../profile-paths/index.ts';
import { markServer } from './leftover.ts';
import { openLogFile } from './log-file.ts';
import { buildLocalDashboardCliArgs, webDistFolder } from './program.ts';
import type { ManagedDashboard } from './registry.ts';
import { dashboardWsUrl } from './requests.ts';
import { findAtStart } from './route-needs.ts';
import { launcherIdentity } from './windows-server.ts';

export interface ServerOrder {
  key: string;
  port: number;
  override: ManagedRouteOverride | undefined;
  finish: FinishEnvironment;
  logPath: string;
  /** Whether the engine's web interface is there already. */
  prebuilt: boolean;
  /** Adds the key for first prompts to the environment, when the engine may be trusted with one. */
  prepareFirstSubmit(env: NodeJS.ProcessEnv): Buffer | null;
}

/** Everything that a server needs, without starting it; what this throws is no failure of the engine. */
export function prepareServer({ key, port, override, finish, logPath, prebuilt, prepareFirstSubmit }: ServerOrder) {
  const profile = key === 'default' ? undefined : key;
  const token = randomBytes(24).toString('hex');
  const env = serverEnvironment(token, prebuilt);
  const given = injectDashboardRuntimeSnapshot(env, key, override);
  addCommandSecrets(env, key);
  const desktopInitiatorKey = prepareFirstSubmit(env);
  const words = buildLocalDashboardCliArgs(profile, port, { skipBuild: prebuilt });
  return prepareProcess({ key, port, token, env, finish, words, given, logPath, desktopInitiatorKey });
}

interface ProcessOrder extends Pick<ServerOrder, 'key' | 'port' | 'finish' | 'logPath'> {
  /** It stands in `env` already, and so do the credentials that `given` tells of. */
  token: string;
  env: NodeJS.ProcessEnv;
  words: readonly string[];
  given: RuntimeSnapshot;
  desktopInitiatorKey?: Buffer | null;
}

/** What the chats' server and the private one have in common. The function that it gives must be called. */
export function prepareProcess({
  key,
  port,
  token,
  env: begun,
  finish,
  words,
  given,
  logPath,
  desktopInitiatorKey = null,
}: ProcessOrder) {
  const profile = key === 'default' ? undefined : key;
  const found = findAtStart(key, begun);
  const watch = markServer(begun);
  const env = finish(begun);
  const settings = settingsToGive(key);
  const args = ostrelCliArgs(words);
  const [identityRoot, home] = [enginePaths.OSTREL_HOME, profileHome(profile)];
  const baseUrl = `http://127.0.0.1:${port}`;
  const address = { baseUrl, wsUrl: dashboardWsUrl(baseUrl, token), token, port, logPath };
  const log = openLogFile(logPath);

  return function start(): ManagedDashboard {
    try {
      const proc = spawn(enginePaths.OSTREL_PYTHON, args, {
        ...HIDDEN_SUBPROCESS_OPTIONS,
        cwd: enginePaths.OSTREL_REPO,
        env,
        stdio: ['ignore', log, log],
        // A group of its own: Ctrl+C in the terminal is for the application, which then ends its servers in order.
        detached: process.platform !== 'win32',
      });
      const { pid } = proc;
      const connection = { mode: 'local' as const, ...(profile && { profile }), ...(pid && { pid }), ...address };
      const launched = pid && { pid, python: enginePaths.OSTREL_PYTHON, args, root: identityRoot, home };
      return {
        proc,
        connection,
        ready: false,
        workersEnded: watch(proc),
        ...given,
        found,
        settings,
        desktopInitiatorKey,
        identityRoot,
        profileHome: home,
        ...(launched && process.platform === 'win32' && { launcherIdentity: launcherIdentity(launched) }),
      };
    } finally {
      closeSync(log);
    }
  };
}

function serverEnvironment(token: string, prebuilt: boolean): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = {
    ...engineEnvironment(),
    HOME: process.env.HOME || homedir(),
    OSTREL_DASHBOARD_SESSION_TOKEN: token,
    OSTREL_DESKTOP: '1',
    ...(prebuilt && { OSTREL_WEB_DIST: webDistFolder() }),
  };
  delete env.OSTREL_DESKTOP_TERMINAL;
  return env;
}
