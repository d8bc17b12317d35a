import { readFileSync, readlinkSync } from 'node:fs';
import { type ProcessRow, parseProcStat } from '../process-table.ts';
import { type InventoryRun, isOver } from './run.ts';

/**
 * Whether a process that shows its whole command line as one argument descends from this application. Throws when its
 * ancestors can't be read in time.
 */
export function ownedLinuxCollapsedHelper(
  run: InventoryRun,
  pid: number,
  commandLine: string,
  target: string,
): boolean {
  const chain: ProcessRow[] = [];
  for (let next = pid; ; ) {
    if (next <= 1 || chain.some((link) => link.pid === next)) return false;
    const link = readLink(run, next, target);
    // A parent that is younger than its child got its pid from the real one.
    if (Number(link.started) > Number(chain.at(-1)?.started ?? link.started)) return false;
    chain.push(link);
    if (next === run.machine.pid) break;
    next = link.ppid;
  }
  const unchanged = chain.every((link) => {
    const again = readLink(run, link.pid, target);
    return again.ppid === link.ppid && again.started === link.started;
  });
  return unchanged && readFileSync(`${run.machine.proc}/${pid}/cmdline`, 'utf8') === commandLine && !isOver(run);
}

function readLink(run: InventoryRun, pid: number, target: string): ProcessRow {
  const { proc, realpath } = run.machine;
  const link = parseProcStat(readFileSync(`${proc}/${pid}/stat`, 'utf8'));
  if (isOver(run) || link?.pid !== pid || realpath(readlinkSync(`${proc}/${pid}/exe`)) !== target) {
    throw new Error('an ancestor that can not be read');
  }
  return link;
}
