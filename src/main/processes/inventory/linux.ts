import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { basename } from 'node:path';
import { linuxStartTime } from '../linux-process.ts';
import { parseProcStat } from '../process-table.ts';
import { ownedLinuxCollapsedHelper } from './linux-helper.ts';
import { behindExecutable, type InventoryRun, isOver } from './run.ts';
import type { DesktopInstance } from './types.ts';

const HELPER_TYPE = /^--type=(?:zygote|renderer|utility|gpu-process|broker)(?:\s|$)/;

/** The other instances from the process file system; null, or an exception, when that isn't certain. */
export function linuxInstances(run: InventoryRun): DesktopInstance[] | null {
  const { machine } = run;
  run.timer?.enter('rows');
  const target = machine.realpath(machine.executable);
  const pids = readdirSync(machine.proc)
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
    .filter((pid) => runsProgram(run, pid, target));

  const instances = pids.flatMap((pid) => {
    const row = pid === machine.pid ? undefined : parseProcStat(readOf(run, pid, 'stat'));
    if (!row || isHelper(run, pid, target)) return [];
    return [{ pid, startTime: linuxStartTime(row.started, machine.proc) }];
  });
  return pids.includes(machine.pid) && !isOver(run) ? instances : null;
}

const hasEnded = (error: unknown) => ['ENOENT', 'ESRCH'].includes((error as NodeJS.ErrnoException).code ?? '');

/** Empty once the process has ended. */
function readOf({ machine }: InventoryRun, pid: number, name: string): string {
  try {
    return readFileSync(`${machine.proc}/${pid}/${name}`, 'utf8');
  } catch (error) {
    if (hasEnded(error)) return '';
    throw error;
  }
}

/** Throws when the process has the application's name and can't be looked at. */
function runsProgram(run: InventoryRun, pid: number, target: string): boolean {
  try {
    // After an upgrade the running program is no longer the file of that name.
    return [target, `${target} (deleted)`].includes(readlinkSync(`${run.machine.proc}/${pid}/exe`));
  } catch (error) {
    if (hasEnded(error)) return false;
    const stat = readOf(run, pid, 'stat');
    if (stat.includes(`(${basename(target)})`) && parseProcStat(stat)) throw error;
    return false;
  }
}

function isHelper(run: InventoryRun, pid: number, target: string): boolean {
  const commandLine = readOf(run, pid, 'cmdline');
  const args = commandLine.split('\0').filter(Boolean);
  const [only] = args;
  if (only === undefined) throw new Error('a process without a command line');
  if (args.some((arg) => arg.startsWith('--type='))) return true;
  const rest = args.length === 1 ? behindExecutable(only, [run.machine.executable, target]) : undefined;
  if (!rest || !HELPER_TYPE.test(rest)) return false;
  if (ownedLinuxCollapsedHelper(run, pid, commandLine, target)) return true;
  throw new Error('a helper of another instance');
}
