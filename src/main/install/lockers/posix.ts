import { collectDescendants } from '../../processes/index.ts';
import { causeOf } from './refusal.ts';
import type { ProcessRow } from './rules.ts';
import { EXIT_LIMIT_MS, POLL_MS, type ProcessControl, type Sweep } from './sweep.ts';

const GRACE_MS = 300;
const ROW = /^\s*([1-9]\d*)\s+(\d+)\s+(\S+\s+\S+\s+\d+\s+\d\d:\d\d:\d\d\s+\d{4})\s+(.+)$/;
const COMMAND = /^\s*([1-9]\d*)\s+(.*)$/;

export const posixControl: ProcessControl = { snapshot, retire: retirePosixTrees };

async function snapshot({ machine, refuse }: Sweep, pid?: number): Promise<ProcessRow[]> {
  async function ps(columns: string, form: RegExp): Promise<string[][]> {
    const which = pid === undefined ? ['-ax'] : ['-p', String(pid)];
    const output = await machine.run('ps', ['-ww', ...which, '-o', columns]).catch((error) => {
      if (pid !== undefined && error.code === 1 && !error.stdout) return ''; // no such process
      throw refuse('inventory-command', causeOf(error, 'query-failed'));
    });
    const lines = output.split('\n').filter((line) => line.trim());
    return lines.flatMap((line) => {
      const found = form.exec(line);
      if (found) return [found.slice(1)];
      const refusal = refuse('inventory-decode', 'invalid-output');
      if (pid !== undefined) throw refusal;
      return [];
    });
  }

  const listed = await ps('pid=,ppid=,lstart=,comm=', ROW);
  if (listed.length === 0) return [];
  const commands = new Map((await ps('pid=,args=', COMMAND)).map(([id, command]) => [id, command]));
  return Promise.all(
    listed.map(async ([id, parent, started = '', name = '']) => ({
      pid: Number(id),
      ppid: Number(parent),
      exe: machine.platform === 'linux' ? await machine.executableOf(Number(id)) : name,
      command: commands.get(id) ?? '',
      started: started.replace(/\s+/g, ' '),
    })),
  );
}

async function retirePosixTrees(sweep: Sweep, roots: ProcessRow[], all: ProcessRow[]): Promise<void> {
  const { machine, rules, refuse } = sweep;
  const rootPids = roots.map(({ pid }) => pid);
  const selected = new Map<number, string>();
  for (const pid of [...rootPids, ...collectDescendants(rootPids, all)]) {
    const row = all.find((candidate) => candidate.pid === pid);
    if (!row || pid === machine.pid) continue;
    const identity = rules.identity(row);
    if (identity) selected.set(pid, identity);
    else if (!hasEnded(row)) refuse('captured-identity', 'unresolved-path');
  }

  /** One that is gone, can't be seen or is another by now leaves the selection. */
  async function stillThere(pid: number): Promise<boolean> {
    const [row] = await snapshot(sweep, pid).catch(() => []); // the refusal is noted
    if (row && rules.identity(row) === selected.get(pid)) return true;
    if (row && !hasEnded(row)) refuse('signal-recheck', 'identity-changed');
    selected.delete(pid);
    return false;
  }

  async function signalAll(signal: NodeJS.Signals): Promise<void> {
    for (const pid of [...selected.keys()].reverse()) {
      if (!(await stillThere(pid))) continue;
      try {
        machine.signal(pid, signal);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw refuse('signal', causeOf(error, 'signal-failed'));
      }
    }
  }

  await signalAll('SIGTERM');
  const deadline = machine.now() + EXIT_LIMIT_MS;
  for (let first = true; ; first = false) {
    // Asked before the reading: on a busy machine that takes long, and one that it finds gone didn't survive.
    const late = machine.now() >= deadline;
    for (const pid of [...selected.keys()]) await stillThere(pid);
    if (selected.size === 0) return;
    if (late) throw refuse('exit-observation', 'survivor');
    if (!first) await signalAll('SIGKILL');
    await machine.wait(first ? GRACE_MS : POLL_MS);
  }
}

/** It is still listed until its parent has asked how it ended, but holds no file any more. */
const hasEnded = ({ exe, command }: ProcessRow) => exe === '' || command === '' || command.endsWith('<defunct>');
