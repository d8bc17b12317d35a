/** A process as the Windows queries tell of it. */
export interface WindowsProcessRow {
  pid: number;
  exe: string;
  command: string;
  /** A date. */
  started: string;
}

const HEADER = 'Node,CommandLine,CreationDate,ExecutablePath,ProcessId';
const ROW = /^[^,]*,(.*),(\d{14}\.\d{6}[+-]\d{3}),(.+),(\d+)\s*$/;

/** Reads the CSV of WMIC, whose command lines may hold commas; null when a single line isn't as expected. */
export function wmicRows(output: string): WindowsProcessRow[] | null {
  const [header, ...lines] = output.split(/[\r\n]+/).filter((line) => line.trim());
  if (header?.trim() !== HEADER) return null;
  const rows = lines.map((line) => {
    const [, command = '', created = '', exe = '', pid] = ROW.exec(line) ?? [];
    const started = wmiDate(created);
    return started && { pid: Number(pid), exe, command, started };
  });
  return rows.every((row) => !!row) ? (rows as WindowsProcessRow[]) : null;
}

/** "20260228120000.123456+060": the wall clock's time, and its minutes ahead of UTC. Null for a day that never was. */
function wmiDate(text: string): string | null {
  const [, ...fields] = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)\.(\d{3})\d{3}([+-]\d{3})$/.exec(text) ?? [];
  const [year = Number.NaN, month = 0, day = 0, hour = 0, minute = 0, second = 0, ms = 0, offset = 0] =
    fields.map(Number);
  if (Number.isNaN(year)) return null;
  const wall = new Date(Date.UTC(year, month - 1, day, hour, minute, second, ms));
  const kept = wall.toISOString().slice(0, 19).replace(/\D/g, '') === text.slice(0, 14);
  return kept ? new Date(wall.getTime() - offset * 60_000).toISOString() : null;
}

/** Splits a command line as Windows programs do. */
export function windowsArgs(command: string): string[] {
  const args: string[] = [];
  let current: string | undefined;
  let quoted = false;
  for (const [part, slashes = '', quote] of command.matchAll(/(\\*)(")|\\+|[\s\S]/g)) {
    if (quote) {
      current = (current ?? '') + '\\'.repeat(slashes.length >> 1);
      if (slashes.length % 2) current += '"';
      else quoted = !quoted;
    } else if (!quoted && /\s/.test(part)) {
      if (current !== undefined) args.push(current);
      current = undefined;
    } else {
      current = (current ?? '') + part;
    }
  }
  if (quoted) throw new Error('unclosed command-line quote');
  return current === undefined ? args : [...args, current];
}
