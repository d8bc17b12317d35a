import { readFileSync, readlinkSync } from 'node:fs';
import { type InventoryRun, isOver } from './run.ts';

interface Link {
  pid: number;
  parent: number;
  started: number;
}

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
  const chain: Link[] = [];
  for (let next = pid; ; ) {
    if (next <= 1 || chain.some((link) => link.pid === next)) return false;
    const link = readLink(run, next, target);
    // A parent that is younger than its child got its pid from the real one.
    if (link.started > (chain.at(-1)?.started ?? link.started)) return false;
    chain.push(link);
    if (next === run.machine.pid) break;
    next = link.parent;
  }
  const unchanged = chain.every((link) => {
    const again = readLink(run, link.pid, target);
    return again.parent === link.parent && again.started === link.started;
  });
  return unchanged && readFileSync(`${run.machine.proc}/${pid}/cmdline`, 'utf8') === commandLine && !isOver(run);
}

function readLink(run: InventoryRun, pid: number, target: string): Link {
  const { proc, realpath } = run.machine;
  const stat = readFileSync(`${proc}/${pid}/stat`, 'utf8');
  const fields = stat
    .slice(stat.lastIndexOf(')') + 1)
    .trim()
    .split(/\s+/);
  const [parent = '', started = ''] = [fields[1], fields[19]];
  const valid =
    !isOver(run) &&
    stat.includes(')') &&
    stat.slice(0, stat.indexOf('(')).trim() === String(pid) &&
    /^\d+$/.test(parent) &&
    /^[1-9]\d*$/.test(started) &&
    realpath(readlinkSync(`${proc}/${pid}/exe`)) === target;
  if (!valid) throw new Error('an ancestor that can not be read');
  return { pid, parent: Number(parent), started: Number(started) };
}
