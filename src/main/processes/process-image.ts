import { execFileSync } from 'node:child_process';
import { join } from 'node:path';

const KNOWN_FOR_MS = 30_000;
const PROBE_MS = 425;
const known = new Map<number, { name: string | undefined; at: number }>();

export function pidIsAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return !(error instanceof Error && 'code' in error && error.code === 'ESRCH');
  }
}

/**
 * Whether the process lives and is still the program it was. Windows soon gives a number to another process, so there
 * the program's name has to begin with one of these; one whose name can't be told passes.
 */
export function pidIsAliveAs(
  pid: number,
  prefixes: readonly string[],
  imageName: (pid: number) => string | undefined = windowsImageName,
): boolean {
  if (!pidIsAlive(pid)) return false;
  const name = imageName(pid)?.toLowerCase();
  return name === undefined || prefixes.some((prefix) => name.startsWith(prefix.toLowerCase()));
}

/** Nothing on other systems. */
function windowsImageName(pid: number): string | undefined {
  if (process.platform !== 'win32') return undefined;
  const asked = known.get(pid);
  if (asked && Date.now() - asked.at < KNOWN_FOR_MS) return asked.name;
  const name = askTaskList(pid);
  known.set(pid, { name, at: Date.now() });
  return name;
}

function askTaskList(pid: number): string | undefined {
  const program = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'tasklist.exe');
  try {
    const options = { encoding: 'utf8', timeout: PROBE_MS, windowsHide: true } as const;
    return /^"([^"]+)"/m.exec(execFileSync(program, ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH'], options))?.[1];
  } catch {
    return undefined; // Too slow, or not allowed.
  }
}
