import { execFile } from 'node:child_process';
import { readdir, readFile } from 'node:fs/promises';
import { PROBE_MS } from './run-probe.ts';

export interface ProcessRow {
  pid: number;
  ppid: number;
  /** When it began, in the system's own words: a later process with the same pid has another. */
  started: string;
}

/** All processes of this machine; null when they can't be listed. */
export function listProcesses(): Promise<ProcessRow[] | null> {
  return process.platform === 'linux' ? listFromProc() : listFromPs();
}

async function listFromProc(): Promise<ProcessRow[] | null> {
  try {
    const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
    const rows = (await Promise.all(pids.map((pid) => readStat(Number(pid))))).filter((row) => row !== undefined);
    return rows.length > 0 ? rows : null;
  } catch {
    // No process file system: whoever asked must not take that for an empty machine.
    return null;
  }
}

async function readStat(pid: number): Promise<ProcessRow | undefined> {
  try {
    return parseProcStat(await readFile(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return undefined; // ended since the folder was read
  }
}

/** A process that has ended, and only waits for its parent to ask how, counts as gone. */
export function parseProcStat(stat: string): ProcessRow | undefined {
  // The name between the brackets may hold blanks and brackets itself.
  const [state, ppid, ...fields] = stat
    .slice(stat.lastIndexOf(')') + 1)
    .trim()
    .split(/\s+/);
  const started = fields[17];
  if (state === 'Z' || state === 'X' || !started) return undefined;
  return { pid: Number.parseInt(stat, 10), ppid: Number(ppid), started };
}

function listFromPs(): Promise<ProcessRow[] | null> {
  const options = { env: { ...process.env, LC_ALL: 'C', TZ: 'UTC' }, timeout: PROBE_MS, maxBuffer: 16 << 20 };
  return new Promise((resolve) => {
    execFile('ps', ['-ax', '-o', 'pid=,ppid=,lstart='], options, (error, output) => {
      const rows = error ? [] : parsePsOutput(output);
      resolve(rows.length > 0 ? rows : null);
    });
  });
}

/** The lines that begin with two numbers; what stands behind them is the start. */
export function parsePsOutput(output: string): ProcessRow[] {
  return output.split(/\r?\n/).flatMap((line) => {
    const [, pid, ppid, started = ''] = /^\s*(\d+)\s+(\d+)(?:\s+(.*))?$/.exec(line) ?? [];
    return pid ? [{ pid: Number(pid), ppid: Number(ppid), started: started.trim() }] : [];
  });
}

/** Those of the wanted processes that still run, in their order. */
export function survivorsOf(wanted: readonly ProcessRow[], listed: readonly ProcessRow[]): ProcessRow[] {
  const running = new Map(listed.map((row) => [row.pid, row.started]));
  return wanted.filter(({ pid, started }) => running.get(pid) === started);
}
