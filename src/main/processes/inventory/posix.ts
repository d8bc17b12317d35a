import { basename } from 'node:path';
import { behindExecutable, type InventoryRun, isOver, runInventoryCommand, startTimeOf } from './run.ts';
import type { DesktopInstance } from './types.ts';

const ROW = /^\s*(\d+)\s+(\S+\s+\S+\s+\d+\s+\d\d:\d\d:\d\d\s+\d{4})\s+(.+)$/;

/** The other instances from `ps`; null, or an exception, when that isn't certain. */
export async function posixInstances(run: InventoryRun): Promise<DesktopInstance[] | null> {
  const { machine } = run;
  const listing = await runInventoryCommand(run, 'ps', ['-ww', '-ax', '-o', 'pid=,lstart=,comm=']);
  if (!listing) return null;
  const commandLines = await readCommandLines(run);
  run.timer?.enter('rows');

  const target = machine.realpath(machine.executable);
  const names = [machine.executable, target];
  let sawItself = false;
  const instances: DesktopInstance[] = [];
  for (const line of listing.split(/\r?\n/)) {
    if (isOver(run)) return null;
    const [, pidText, date, executable = ''] = ROW.exec(line) ?? [];
    const pid = Number(pidText);
    if (!date || !Number.isSafeInteger(pid) || pid < 1) return null;
    const looksAlike = names.includes(executable) || basename(executable) === basename(machine.executable);
    if (!looksAlike || machine.realpath(executable) !== target) continue;
    const startTime = startTimeOf(`${date} UTC`);
    if (pid === machine.pid) {
      sawItself = true;
      continue;
    }
    if (!isHelper(commandLines.get(pid), names)) instances.push({ pid, startTime });
  }
  return sawItself && !isOver(run) ? instances : null;
}

function isHelper(commandLine: string | undefined, names: string[]): boolean {
  if (commandLine === undefined) throw new Error('a process without a command line');
  return /^--type=\S/.test(behindExecutable(commandLine, names) ?? '');
}

async function readCommandLines(run: InventoryRun): Promise<Map<number, string>> {
  const listing = await runInventoryCommand(run, 'ps', ['-ww', '-ax', '-o', 'pid=,args=']);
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
