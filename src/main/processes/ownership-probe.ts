import { runsInDesktopShell } from './desktop-shell.ts';
import {
  type DesktopInstance,
  type DesktopInventoryResult,
  type InventoryBudget,
  nativeDesktopInventoryResult,
} from './inventory/index.ts';
import { linuxCommandLine, linuxStartIdentity, linuxVariable } from './linux-process.ts';
import { probeGatewayListeningPids } from './listeners.ts';
import {
  COMMAND_LINE,
  type OwnershipPython,
  PROCESS_PAIR,
  runOwnershipPython,
  START_IDENTITY,
  VARIABLE,
} from './ownership-python.ts';
import { PROBE_MS } from './run-probe.ts';

/** When a process was created, in hundredths of a second since 1970; "dead" when it is proved gone; null when unknown. */
type ProcessStartIdentity = number | 'dead' | null;

interface GatewayProcessNode {
  pid: number;
  parent: number;
  startTime: number;
  exe: string;
  argv: string[];
  /** Its `OSTREL_HOME`, resolved. */
  home: string;
  session: number;
}

/** On Windows an engine process may be two: the one that was started, and the one that serves. */
export interface GatewayProcessPair {
  launcher: GatewayProcessNode;
  runtime: GatewayProcessNode;
  /** What the interpreter of the engine's environment was made from. */
  baseExecutable: string;
  desktopSession: number;
}

/** A process, told apart from every other one that ever had its pid. */
export interface ProcessMark {
  pid: number;
  startTime: number;
}

/** Questions about other processes. Every answer may be "unknown", which no caller may take for "dead" or "idle". */
export interface GatewayOwnershipProbe {
  /** Windows only. */
  getGatewayProcessPair?(
    launcher: number | null,
    runtime: number,
    budgetMs?: number,
  ): Promise<GatewayProcessPair | null>;
  getProcessStartIdentity(pid: number, budgetMs?: number): Promise<ProcessStartIdentity>;
  /** Of this process; once it is known, nobody is asked again. */
  getOwnStartIdentity(): Promise<number | null>;
  /** Naming the `likely` listener spares the search. */
  getListeningPids(port: number, likely?: number): Promise<number[] | null>;
  getOtherDesktopInstances(budget?: InventoryBudget): Promise<DesktopInstance[] | null>;
  getDesktopInventoryResult(budget?: InventoryBudget): Promise<DesktopInventoryResult>;
  getProcessCommandLine(pid: number, budgetMs?: number): Promise<string[] | null>;
  /** What the process was started with; empty when it wasn't given the variable. */
  getVariable(pid: number, name: string, budgetMs?: number): Promise<string | null>;
}

export function createOwnershipProbe(
  runPython: OwnershipPython = runOwnershipPython,
  platform: NodeJS.Platform = process.platform,
): GatewayOwnershipProbe {
  let ownStart: number | null = null;

  const getDesktopInventoryResult = async (budget?: InventoryBudget): Promise<DesktopInventoryResult> =>
    runsInDesktopShell() ? nativeDesktopInventoryResult(budget) : { instances: [], cause: 'exclusive' };

  async function getProcessStartIdentity(pid: number, budgetMs?: number): Promise<ProcessStartIdentity> {
    if (platform === 'linux') return linuxStartIdentity(pid);
    const answer = await runPython(START_IDENTITY, [String(pid)], budgetMs);
    if (answer === 'dead') return answer;
    const started = /^\d+$/.test(answer ?? '') ? Number(answer) : 0;
    return Number.isSafeInteger(started) && started > 0 ? started : null;
  }

  return {
    ...(platform === 'win32' && {
      getGatewayProcessPair: async (launcher, runtime, budgetMs) => {
        const args = [launcher ?? '', runtime, process.pid].map(String);
        return parsed(await runPython(PROCESS_PAIR, args, budgetMs)) as GatewayProcessPair | null;
      },
    }),
    getProcessStartIdentity,
    async getOwnStartIdentity() {
      const start = ownStart ?? (await getProcessStartIdentity(process.pid));
      if (typeof start === 'number') ownStart = start;
      return ownStart;
    },
    getListeningPids: (port, likely) => probeGatewayListeningPids(port, platform, likely),
    getDesktopInventoryResult,
    getOtherDesktopInstances: async (budget) => (await getDesktopInventoryResult(budget)).instances,
    async getProcessCommandLine(pid, budgetMs) {
      if (platform === 'linux') return linuxCommandLine(pid);
      const words = parsed(await runPython(COMMAND_LINE, [String(pid)], budgetMs));
      return Array.isArray(words) && words.every((word) => typeof word === 'string') ? words : null;
    },
    async getVariable(pid, name, budgetMs) {
      if (platform === 'linux') return linuxVariable(pid, name);
      const value = parsed(await runPython(VARIABLE, [String(pid), name], budgetMs));
      return typeof value === 'string' ? value : null;
    },
  };
}

function parsed(answer: string | null): unknown {
  try {
    return JSON.parse(answer || 'null');
  } catch {
    return null; // half an answer is none
  }
}

export const gatewayOwnershipProbe = createOwnershipProbe();

/** A process with its arguments, proved to be one and the same at both ends of the look at it. */
type ProcessSnapshot = { start: number; argv: string[] } | 'dead' | null;

/** One deadline may serve for many processes. */
export async function inspectAccountBrowserProcess(
  pid: number,
  deadline = performance.now() + 3 * PROBE_MS,
  probe: GatewayOwnershipProbe = gatewayOwnershipProbe,
): Promise<ProcessSnapshot> {
  /** An answer that comes after the deadline is none. */
  const inTime = async <T>(ask: (budgetMs: number) => Promise<T>): Promise<T | null> => {
    const left = () => Math.max(0, deadline - performance.now());
    if (left() < 1) return null;
    const answer = await ask(left());
    return left() < 1 ? null : answer;
  };
  const start = await inTime((budget) => probe.getProcessStartIdentity(pid, budget));
  if (start === null || start === 'dead') return start;
  const argv = await inTime((budget) => probe.getProcessCommandLine(pid, budget));
  const again = await inTime((budget) => probe.getProcessStartIdentity(pid, budget));
  if (again === 'dead') return again;
  return argv && again === start ? { start, argv } : null;
}
