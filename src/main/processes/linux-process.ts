/** What psutil would tell of a process on Linux, without the cost of starting Python. */
import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { pidIsAlive } from './pid-is-alive.ts';
import { parseProcStat } from './process-table.ts';

/** The system counts in hundredths of a second since the boot. */
export function linuxStartTime(ticksSinceBoot: string, proc = '/proc'): number {
  const [, boot] = /^btime (\d+)$/m.exec(readFileSync(`${proc}/stat`, 'utf8')) ?? [];
  if (!boot) throw new Error('no time of the boot');
  return Number(boot) * 100 + Number(ticksSinceBoot);
}

/** One that only waits for its parent to ask how it ended counts as dead. */
export async function linuxStartIdentity(pid: number): Promise<number | 'dead' | null> {
  try {
    const row = parseProcStat(await readFile(`/proc/${pid}/stat`, 'utf8'));
    return row ? linuxStartTime(row.started) : 'dead';
  } catch {
    return pidIsAlive(pid) ? null : 'dead'; // another user's may be hidden
  }
}

export async function linuxCommandLine(pid: number): Promise<string[] | null> {
  try {
    const text = await readFile(`/proc/${pid}/cmdline`, 'utf8');
    return text ? text.replace(/\0$/, '').split('\0') : [];
  } catch {
    return null; // ended meanwhile, or hidden
  }
}

/** What the process was started with; empty when it wasn't given the variable. */
export async function linuxVariable(pid: number, name: string): Promise<string | null> {
  try {
    const given = (await readFile(`/proc/${pid}/environ`, 'utf8')).split('\0');
    return given.find((line) => line.startsWith(`${name}=`))?.slice(name.length + 1) ?? '';
  } catch {
    return null; // ended meanwhile, or hidden
  }
}

/** Linux works the boot's time out from the clock, in whole seconds: when the clock is set, every start moves by those. */
export const differsByClockChange = (start: number, recorded: number, platform: NodeJS.Platform = process.platform) =>
  platform === 'linux' && (start - recorded) % 100 === 0;
