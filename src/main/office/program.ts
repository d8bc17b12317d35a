import { type ChildProcess, spawn } from 'node:child_process';
import { open, rm } from 'node:fs/promises';
import type { OfficeFailure } from '../../shared/office.ts';
import { environmentFinisher, getApiServerKey, stripAnsi } from '../engine-files/index.ts';
import { canListen, descendantsOf, endProcessTrees, gatewayOwnershipProbe } from '../processes/index.ts';
import { safeWriteFile } from '../shared-files/index.ts';
import { createCommandInvocation, lastingScript } from './invocation.ts';
import { inEngineHome, isInstalled, officeFolder, textOf } from './settings.ts';
import { resolveCommand, toolEnvironment } from './tools.ts';

const LOG_LENGTH = 2000;

interface ProgramOptions {
  /** Of its files in the engine's home. */
  name: string;
  script: string[];
  /** Where it listens. */
  port(): Promise<number>;
  variables(): Promise<Record<string, string>>;
  exitFailure(code: number | string, variables: Record<string, string>): OfficeFailure;
}

/** The end of a file of any size; empty when there is none. */
async function tailOf(file: string): Promise<string> {
  const handle = await open(file).catch(() => undefined);
  if (!handle) return '';
  try {
    const room = Buffer.alloc(LOG_LENGTH * 4);
    const { bytesRead } = await handle.read(
      room,
      0,
      room.length,
      Math.max(0, (await handle.stat()).size - room.length),
    );
    return stripAnsi(room.toString('utf8', 0, bytesRead)).slice(-LOG_LENGTH);
  } finally {
    await handle.close();
  }
}

/** What a program that died has started would keep its port, and no record names it. */
function endGroupOf({ pid }: ChildProcess): void {
  try {
    if (pid && process.platform !== 'win32') process.kill(-pid, 'SIGTERM');
  } catch {
    // Nothing is left of it.
  }
}

/** One of the office's two programs. It outlives Quorvel, so it writes to files: a pipe would end it at its next line. */
export function createOfficeProgram({ name, script, port, variables, exitFailure }: ProgramOptions) {
  const file = (ending: 'pid' | 'started' | 'log' | 'errors') => inEngineHome(`${name}.${ending}`);
  /** Started in this run and not stopped since: only then are its complaints news. */
  let child: ChildProcess | undefined;
  let exited: OfficeFailure | null = null;
  let turn: Promise<unknown> = Promise.resolve();

  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    const result = turn.then(work);
    turn = result.catch(() => {}); // its caller hears of it
    return result;
  }

  const forget = () => Promise.all([rm(file('pid'), { force: true }), rm(file('started'), { force: true })]);

  /** A recorded pid counts only with its start time: after a reboot it may be a stranger's. */
  async function provedPid(): Promise<number | undefined> {
    if (child?.pid && child.exitCode === null && !child.signalCode) return child.pid;
    const pid = Number(await textOf(file('pid')));
    if (!Number.isInteger(pid) || pid <= 1) return undefined;
    const started = await gatewayOwnershipProbe.getProcessStartIdentity(pid);
    if (String(started) === (await textOf(file('started'))) && typeof started === 'number') return pid;
    if (started !== null) await forget();
    return undefined;
  }

  /** While it doesn't run itself: the port, when somebody else listens there. */
  async function takenPort(): Promise<number | undefined> {
    if (await provedPid()) return undefined;
    const wanted = await port();
    // Some systems name only the user's own programs, and `localhost` has two addresses.
    const listeners = await gatewayOwnershipProbe.getListeningPids(wanted);
    return listeners?.length || !(await canListen(wanted)) ? wanted : undefined;
  }

  /** Whether it listens at its port, with its workers and nobody else. */
  async function hasPort(): Promise<boolean> {
    const pid = await inTurn(provedPid);
    const listeners = pid && (await gatewayOwnershipProbe.getListeningPids(await port(), pid));
    if (!pid || !listeners || listeners.length === 0) return false;
    const own = [pid, ...(await descendantsOf(pid))];
    return listeners.every((listener) => own.includes(listener));
  }

  async function start(profile: string): Promise<boolean> {
    if (await provedPid()) return true;
    if (!isInstalled() || (await takenPort())) return false;
    const own = await variables();
    const finish = await environmentFinisher(profile);
    const env = finish({ ...toolEnvironment(), OSTREL_API_KEY: getApiServerKey(profile), ...own });
    const { command, args, ...options } = createCommandInvocation(await resolveCommand('node'), lastingScript(script));
    await using output = await open(file('log'), 'w', 0o600);
    await using errors = await open(file('errors'), 'w', 0o600);
    const stdio = ['ignore' as const, output.fd, errors.fd];
    const started = spawn(command, args, {
      ...options,
      cwd: officeFolder(),
      env,
      stdio,
      detached: true,
      windowsHide: true,
    });
    child = started;
    exited = null;
    const ended = (code?: number | string | null) => {
      if (code && child === started) exited = exitFailure(code, own);
    };
    started.on('exit', ended).on('error', (error: NodeJS.ErrnoException) => ended(error.code));
    started.on('exit', () => endGroupOf(started)).unref();
    if (!started.pid) return false;
    safeWriteFile(file('pid'), String(started.pid));
    safeWriteFile(file('started'), String(await gatewayOwnershipProbe.getProcessStartIdentity(started.pid)));
    return true;
  }

  async function stop(): Promise<boolean> {
    const pid = await provedPid();
    if (pid && !(await endProcessTrees(() => [pid])).clean) return false;
    child = undefined;
    await forget();
    return true;
  }

  async function error(): Promise<OfficeFailure | null> {
    if (!child) return null;
    const complaint = (await tailOf(file('errors')))
      .split('\n')
      .findLast((line) => /error|EADDRINUSE|ENOENT|failed|fatal/i.test(line) && !/warning|^\s+at /i.test(line));
    return complaint ? { code: 'said', values: { reason: complaint.trim().slice(0, 300) } } : exited;
  }

  return {
    /** With the agent's key and proxy. */
    start: (profile: string) => inTurn(() => start(profile)),
    stop: () => inTurn(stop),
    takenPort: () => inTurn(takenPort),
    hasPort,
    isRunning: async () => (await inTurn(provedPid)) !== undefined,
    log: async () => ((await tailOf(file('log'))) + (await tailOf(file('errors')))).slice(-LOG_LENGTH),
    error,
  };
}
