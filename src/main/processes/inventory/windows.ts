import { win32 } from 'node:path';
import { type InventoryRun, isOver, runInventoryCommand, startTimeOf } from './run.ts';
import type { DesktopInstance, InventoryMachine } from './types.ts';
import { type WindowsProcessRow, windowsArgs, wmicRows } from './windows-output.ts';

/** The other instances from the Windows process table; null when that isn't certain. */
export async function windowsInstances(run: InventoryRun): Promise<DesktopInstance[] | null> {
  const { executable, systemRoot, script, exists } = run.machine;
  const system = win32.join(systemRoot, 'System32');
  const image = win32.basename(executable);

  const wmic = win32.join(system, 'wbem', 'WMIC.exe');
  if (exists(wmic)) {
    const where = `Name='${image.replaceAll("'", "''")}'`;
    const fields = 'ProcessId,CreationDate,ExecutablePath,CommandLine';
    const found = await ask(run, wmic, ['process', 'where', where, 'get', fields, '/format:csv'], wmicRows);
    if (found || !script) return found;
    // It speaks in the system's code page, where the folder of a user called 张三 is often lost.
    run.deadline = performance.now() + run.limitMs;
  }
  return script ? ask(run, win32.join(system, 'cscript.exe'), ['//Nologo', '//U', script, image], JSON.parse) : null;
}

/** Notes in `run.cause` why there is no list. */
async function ask(
  run: InventoryRun,
  command: string,
  args: string[],
  rowsOf: (output: string) => unknown,
): Promise<DesktopInstance[] | null> {
  let failed = false;
  const output = await runInventoryCommand(run, command, args, () => {
    failed = true;
  });
  run.cause = failed ? 'query-failed' : 'invalid-output';
  let found: DesktopInstance[] | null = null;
  try {
    const rows = output && rowsOf(output);
    if (Array.isArray(rows)) {
      run.timer?.enter('rows');
      run.cause = 'identity-unavailable';
      found = readRows(rows, run.machine);
    }
  } catch {
    // An answer of another form, or a path that isn't there.
  }
  if (!isOver(run)) return found;
  run.cause = 'budget-exhausted';
  return null;
}

function readRows(rows: unknown[], machine: InventoryMachine): DesktopInstance[] | null {
  const canonical = (path: string) => win32.normalize(machine.realpath(path)).toLowerCase();
  const target = canonical(machine.executable);
  const seen = new Set<number>();
  const instances: DesktopInstance[] = [];
  for (const row of rows) {
    const { pid, exe, command, started } = (row ?? {}) as Partial<WindowsProcessRow>;
    if (!Number.isSafeInteger(pid) || !pid || pid < 0 || seen.has(pid) || typeof exe !== 'string' || !exe) return null;
    seen.add(pid);
    if (canonical(exe) !== target) {
      if (pid === machine.pid) return null;
      continue;
    }
    if (typeof command !== 'string' || !command || typeof started !== 'string') return null;
    const startTime = startTimeOf(started);
    if (pid === machine.pid || windowsArgs(command).some((arg) => arg.startsWith('--type='))) continue;
    instances.push({ pid, startTime });
  }
  return seen.has(machine.pid) ? instances : null;
}
