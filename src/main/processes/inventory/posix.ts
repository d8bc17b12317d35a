import { existsSync, readFileSync, readlinkSync, statSync } from 'node:fs';
import { basename } from 'node:path';
import { ownedLinuxCollapsedHelper } from './linux-helper.ts';
import { type InventoryRun, isOver, runInventoryCommand, startTimeOf } from './run.ts';
import type { DesktopInstance } from './types.ts';

const ROW = /^\s*(\d+)\s+(\S+\s+\S+\s+\d+\s+\d\d:\d\d:\d\d\s+\d{4})\s+(.+)$/;
const HELPER_TYPE = /^--type=(?:zygote|renderer|utility|gpu-process|broker)(?:\s|$)/;

/** The other instances from `ps`, and on Linux from the process file system; null, or an exception, when that isn't certain. */
export function posixInstances(run: InventoryRun): DesktopInstance[] | null {
  const { machine } = run;
  const isLinux = machine.platform === 'linux';
  const listing = runInventoryCommand(run, 'ps', ['-ww', '-ax', '-o', 'pid=,lstart=,comm=']);
  if (!listing) return null;
  const commandLines = isLinux ? undefined : readCommandLines(run);
  run.timer?.enter('rows');

  const target = machine.realpath(machine.executable);
  const names = [machine.executable, target];
  let sawItself = false;
  const instances: DesktopInstance[] = [];
  for (const line of listing.split(/\r?\n/)) {
    if (isOver(run)) return null;
    const [, pidText, date, printedName = ''] = ROW.exec(line) ?? [];
    const pid = Number(pidText);
    if (!date || !Number.isSafeInteger(pid) || pid < 1) return null;
    const executable = isLinux ? linuxExecutable(run, pid, printedName) : printedName;
    if (executable === undefined) continue;
    const looksAlike = names.includes(executable) || basename(executable) === basename(machine.executable);
    if (!looksAlike || machine.realpath(executable) !== target) continue;
    const startTime = startTimeOf(`${date} UTC`);
    if (pid === machine.pid) {
      sawItself = true;
      continue;
    }
    const helper = commandLines ? isHelper(commandLines.get(pid), names) : isLinuxHelper(run, pid, names, target);
    if (!helper) instances.push({ pid, startTime });
  }
  return sawItself && !isOver(run) ? instances : null;
}

/** Throws when the process has the application's name and can't be looked at; undefined for one that doesn't matter. */
function linuxExecutable({ machine }: InventoryRun, pid: number, printedName: string): string | undefined {
  const folder = `${machine.proc}/${pid}`;
  try {
    const executable = readlinkSync(`${folder}/exe`);
    // The path of a program in a container leads nowhere from here; its file can be compared all the same.
    return existsSync(executable) || isSameFile(`${folder}/exe`, machine.executable) ? executable : undefined;
  } catch (error) {
    if (existsSync(folder) && basename(printedName) === basename(machine.executable)) throw error;
    return undefined;
  }
}

function isSameFile(one: string, other: string): boolean {
  const [first, second] = [statSync(one), statSync(other)];
  return first.dev === second.dev && first.ino === second.ino;
}

function isLinuxHelper(run: InventoryRun, pid: number, names: string[], target: string): boolean {
  const commandLine = readFileSync(`${run.machine.proc}/${pid}/cmdline`, 'utf8');
  const args = commandLine.split('\0').filter(Boolean);
  const [only] = args;
  if (only === undefined) throw new Error('a process without a command line');
  if (args.some((arg) => arg.startsWith('--type='))) return true;
  const rest = args.length === 1 ? behindExecutable(only, names) : undefined;
  if (!rest || !HELPER_TYPE.test(rest)) return false;
  if (ownedLinuxCollapsedHelper(run, pid, commandLine, target)) return true;
  throw new Error('a helper of another instance');
}

function isHelper(commandLine: string | undefined, names: string[]): boolean {
  if (commandLine === undefined) throw new Error('a process without a command line');
  return /^--type=\S/.test(behindExecutable(commandLine, names) ?? '');
}

function behindExecutable(commandLine: string, names: string[]): string | undefined {
  const name = names.find((candidate) => commandLine.startsWith(`${candidate} `));
  return name && commandLine.slice(name.length).trimStart();
}

function readCommandLines(run: InventoryRun): Map<number, string> {
  const listing = runInventoryCommand(run, 'ps', ['-ww', '-ax', '-o', 'pid=,args=']);
  if (!listing) throw new Error('no command lines');
  return new Map(
    listing
      .split(/\r?\n/)
      .filter((line) => line.trim())
      .map((line) => {
        const [, pid, commandLine] = /^\s*(\d+)\s+(.*)$/.exec(line) ?? [];
        if (!pid || commandLine === undefined) throw new Error('not a list of command lines');
        return [Number(pid), commandLine];
      }),
  );
}
