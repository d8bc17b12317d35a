import { isRecord, textOf } from '../../../shared/record.ts';
import { causeOf } from './refusal.ts';
import type { ProcessRow } from './rules.ts';
import { EXIT_LIMIT_MS, POLL_MS, type ProcessControl, type Sweep } from './sweep.ts';

export const windowsControl: ProcessControl = { snapshot, retire };

const query = (pid?: number) =>
  [
    "$ErrorActionPreference = 'Stop'",
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
    `$rows = Get-CimInstance Win32_Process${pid === undefined ? '' : ` -Filter 'ProcessId = ${pid}'`} | ForEach-Object { @{` +
      ' pid = [int]$_.ProcessId; name = $_.Name; exe = $_.ExecutablePath; command = $_.CommandLine;' +
      " started = $(if ($_.CreationDate) { $_.CreationDate.ToUniversalTime().ToString('o') } else { '' }) } }",
    'ConvertTo-Json -Compress -InputObject @($rows)',
  ].join('; ');

/** Of the whole table only what is related to the installation: the system's own processes tell too little. */
async function snapshot({ machine, rules, refuse }: Sweep, pid?: number): Promise<ProcessRow[]> {
  const words = ['-NoProfile', '-NonInteractive', '-Command', query(pid)];
  const output = await machine.run('powershell.exe', words).catch((error) => {
    throw refuse('inventory-command', causeOf(error, 'query-failed'));
  });
  if (pid !== undefined && !output.trim()) return [];
  let records: unknown[];
  try {
    records = [JSON.parse(output.trim()) ?? []].flat().filter((record) => record !== null);
  } catch {
    throw refuse('inventory-decode', 'invalid-output'); // the parser's own words would quote command lines
  }
  return records.flatMap((record) => {
    const row = rowOf(record);
    if (row && pid === undefined && !rules.related(row)) return [];
    if (row && row.pid > 0 && row.started && row.exe && row.command) return [row];
    const refusal = refuse('inventory-decode', 'invalid-output');
    if (pid !== undefined) throw refusal;
    return [];
  });
}

function rowOf(record: unknown): ProcessRow | undefined {
  if (!isRecord(record)) return undefined;
  const { pid, exe, command, started } = record;
  if (![exe, command].every((text) => text === null || typeof text === 'string')) return undefined;
  const id = Number.isInteger(pid) ? (pid as number) : 0;
  return { pid: id, ppid: 0, exe: textOf(exe), command: textOf(command), started: textOf(started) };
}

async function retire(sweep: Sweep, roots: ProcessRow[]): Promise<void> {
  const { machine, rules, refuse } = sweep;
  const currentProcess = async (pid: number) => (await snapshot(sweep, pid).catch(() => []))[0]; // the refusal is noted

  for (const root of roots) {
    const now = await currentProcess(root.pid);
    if (!now) continue;
    if (rules.identity(now) !== rules.identity(root) || !rules.authorized(now)) {
      refuse('signal-recheck', 'identity-changed');
      continue;
    }
    await machine.run('taskkill', ['/PID', String(root.pid), '/T', '/F']).catch((error) => {
      throw refuse('signal', causeOf(error, 'signal-failed'));
    });
    const deadline = machine.now() + EXIT_LIMIT_MS;
    for (let left = await currentProcess(root.pid); left; left = await currentProcess(root.pid)) {
      if (left.started !== root.started) {
        refuse('signal-recheck', 'identity-changed');
        break;
      }
      if (machine.now() >= deadline) throw refuse('exit-observation', 'survivor');
      await machine.wait(POLL_MS);
    }
  }
}
