import { win32 } from 'node:path';
import { type InventoryRun, isOver, runInventoryCommand, startTimeOf } from './run.ts';
import type { DesktopInstance, InventoryMachine } from './types.ts';
import { type WindowsProcessRow, windowsArgs, wmicRows } from './windows-output.ts';

/** The other instances from the Windows process table; null, or an exception, when that isn't certain. */
export async function windowsInstances(run: InventoryRun): Promise<DesktopInstance[] | null> {
  const rows = await queryRows(run);
  if (!rows) return null;
  run.timer?.enter('rows');
  run.cause = 'identity-unavailable';
  const found = readRows(rows, run.machine);
  if (!isOver(run)) return found;
  run.cause = 'budget-exhausted';
  return null;
}

async function queryRows(run: InventoryRun): Promise<unknown[] | null> {
  const { executable, systemRoot, script, exists } = run.machine;
  const system = win32.join(systemRoot, 'System32');
  const wmic = win32.join(system, 'wbem', 'WMIC.exe');
  const image = win32.basename(executable);
  let failed = false;
  const ask = (command: string, args: string[]) => {
    failed = false;
    return runInventoryCommand(run, command, args, () => {
      failed = true;
    });
  };
  const askScript = () => script && ask(win32.join(system, 'cscript.exe'), ['//Nologo', '//U', script, image]);

  const hasWmic = exists(wmic);
  if (!hasWmic && !script) return null;
  const where = `Name='${image.replaceAll("'", "''")}'`;
  const fields = 'ProcessId,CreationDate,ExecutablePath,CommandLine';
  let fromScript = !hasWmic;
  let output = await (hasWmic ? ask(wmic, ['process', 'where', where, 'get', fields, '/format:csv']) : askScript());
  if (hasWmic && failed && script && run.deadline - performance.now() >= 1) {
    fromScript = true;
    output = await askScript();
  }
  if (!output) {
    run.cause = isOver(run) ? 'budget-exhausted' : failed ? 'query-failed' : 'invalid-output';
    return null;
  }
  run.cause = 'invalid-output';
  const rows = fromScript ? JSON.parse(output) : wmicRows(output);
  return Array.isArray(rows) ? rows : null;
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
