import { realpathSync } from 'node:fs';
import { win32 } from 'node:path';
import type { GatewayOwnershipProbe } from '../processes/index.ts';

/** The process that was started on Windows, as it will be recognised again. */
export interface LauncherIdentity {
  pid: number;
  python: string;
  /** What the interpreter was given. */
  args: readonly string[];
  root: string;
  home: string;
  startTime?: number;
}

/** The process that really serves: the launcher itself, or the interpreter that it started. */
export interface WindowsDashboardRuntime {
  pid: number;
  startTime: number;
  launcherStartTime: number;
}

type Probe = Pick<GatewayOwnershipProbe, 'getListeningPids' | 'getProcessStartIdentity' | 'getGatewayProcessPair'>;

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0;

/** Its start is added by the first proof; until then the child's handle keeps the pid from being given again. */
export function launcherIdentity({ pid, python, args, root, home }: LauncherIdentity): LauncherIdentity {
  const [resolvedPython = python, resolvedRoot = root, resolvedHome = home] = resolved([python, root, home]);
  return { pid, args: [...args], python: resolvedPython, root: resolvedRoot, home: resolvedHome };
}

function resolved(paths: string[]): string[] {
  try {
    return paths.map((path) => realpathSync(path));
  } catch {
    return paths; // compared as they are; a mismatch only makes the answer "unknown"
  }
}

/** Finds the server behind the port, and proves that it is the one that was started; null for every doubt. */
export async function readWindowsDashboardRuntime(
  launched: LauncherIdentity,
  port: number,
  probe: Probe,
  ownPid = process.pid,
): Promise<WindowsDashboardRuntime | null> {
  try {
    const [listener, ...others] = (await probe.getListeningPids(port)) ?? [];
    if (!isCount(listener) || others.length > 0) return null;
    const launcherStartTime = await probe.getProcessStartIdentity(launched.pid);
    if (!isCount(launcherStartTime)) return null;
    if (launched.startTime !== undefined && launched.startTime !== launcherStartTime) return null;

    const isDirect = listener === launched.pid;
    const parent = isDirect ? ownPid : launched.pid;
    const pair = await probe.getGatewayProcessPair?.(parent, listener);
    if (!pair) return null;
    const { launcher, runtime, baseExecutable, desktopSession } = pair;
    const isServer =
      runtime.pid === listener &&
      runtime.parent === parent &&
      launcher.pid === parent &&
      isCount(runtime.startTime) &&
      Number.isSafeInteger(desktopSession) &&
      desktopSession >= 0 &&
      [launcher, runtime].every(({ session }) => session === desktopSession) &&
      [launched.root, launched.home].some((home) => samePath(runtime.home, home)) &&
      wasGiven(runtime.argv, launched.args);
    const isOurs = isDirect
      ? runtime.startTime === launcherStartTime && samePath(runtime.exe, launched.python)
      : launcher.parent === ownPid &&
        launcher.startTime === launcherStartTime &&
        samePath(launcher.exe, launched.python) &&
        samePath(runtime.exe, baseExecutable) &&
        samePath(launcher.home, launched.root) &&
        wasGiven(launcher.argv, launched.args);
    return isServer && isOurs ? { pid: listener, startTime: runtime.startTime, launcherStartTime } : null;
  } catch {
    return null; // an answer of another form proves nothing
  }
}

const wasGiven = ([program, ...args]: string[], expected: readonly string[]) =>
  !!program && args.length === expected.length && args.every((arg, index) => arg === expected[index]);

function samePath(one: string, other: string): boolean {
  const normal = (path: string) => win32.normalize(path).toLowerCase();
  return win32.isAbsolute(one) && win32.isAbsolute(other) && normal(one) === normal(other);
}
