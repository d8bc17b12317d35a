/*
 * Lists the machine's processes with PowerShell on Windows and with ps elsewhere, and brings both
 * outputs into one row shape. A snapshot picks from that list the browsers whose command line
 * names a folder, adds the captured processes and the descendants of both, and inspects just those
 * for start time and arguments. Inspection takes parent and image from a map that the snapshots
 * fill, so a snapshot has to come first. A failed listing becomes null, which can't be mistaken
 * for an empty machine.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { collectDescendants, inspectAccountBrowserProcess, runProbe } from '../../../processes/index.ts';
import { browserImage, namesFolder, splitRetitled } from './command-line.ts';
import type { BrowserProcessRow } from './ownership.ts';
import type { BrowserProcessOps } from './stop.ts';

interface Listed {
  pid: number;
  ppid: number;
  image: string;
  /**
   * The command line as flat text. It only selects candidates; the arguments in a finished row
   * come from the inspection.
   */
  hint: string;
}

const COMMAND_MS = 5000;
const MAX_OUTPUT = 4 << 20;

/**
 * The @() with -InputObject keeps the JSON an array even for a single process.
 */
const WINDOWS_INVENTORY =
  "$ProgressPreference='SilentlyContinue'; [Console]::OutputEncoding=[Text.Encoding]::UTF8; " +
  'ConvertTo-Json -Compress -InputObject @(Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId,Name,CommandLine)';

/**
 * With 1200.7 ms left the limit is 1200; with nothing left no command starts, and the missing
 * result throws like a failed one.
 */
async function outputOf(command: string, words: string[], deadline: number): Promise<string> {
  const limit = Math.floor(Math.min(COMMAND_MS, deadline - performance.now()));
  const ran = limit > 0 ? await runProbe(command, words, limit, { env: { ...process.env, LC_ALL: 'C' } }) : undefined;
  if (ran?.status !== 0 || ran.stdout.length > MAX_OUTPUT) throw new Error('no inventory');
  // JSON.parse would refuse a leading byte order mark.
  return ran.stdout.toString().replace(/^\uFEFF/, '');
}

function parseWindowsInventory(output: string): Listed[] {
  const rows: Record<string, unknown>[] = JSON.parse(output);
  return rows
    .map(({ ProcessId: pid, ParentProcessId: ppid, Name: image, CommandLine }) => {
      // One malformed row voids the whole list, since dropping it could hide a browser.
      if (!Number.isInteger(pid) || !Number.isInteger(ppid) || typeof image !== 'string')
        throw new Error('no inventory');
      return { pid: Number(pid), ppid: Number(ppid), image, hint: String(CommandLine ?? '') };
    })
    .filter(({ pid }) => pid > 0);
}

/**
 * Image and arguments may both contain spaces, so each is the last column of its own listing, and
 * the pid joins them: "12 1 Google Chrome" gives pid 12, parent 1 and image "Google Chrome".
 */
function parsePsInventory(images: string, commandLines: string): Listed[] {
  const fields = (output: string, form: RegExp) =>
    output
      .split('\n')
      .filter((line) => line.trim())
      .map((line) => {
        const found = form.exec(line);
        if (!found) throw new Error('no inventory');
        return found;
      });
  // The two listings aren't taken at one instant. A process found only here is dropped, one found
  // only among the images gets an empty hint.
  const hints = new Map(fields(commandLines, /^\s*(\d+)\s*(.*)$/).map(([, pid, hint]) => [pid, hint]));
  return fields(images, /^\s*(\d+)\s+(\d+)\s*(.*)$/).map(([, pid, ppid, image = '']) => ({
    pid: Number(pid),
    ppid: Number(ppid),
    image: image.replace(/ <defunct>$/, ''),
    hint: hints.get(pid) ?? '',
  }));
}

async function listAll(deadline: number): Promise<Listed[]> {
  if (process.platform === 'win32') {
    const words = ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_INVENTORY];
    return parseWindowsInventory(await outputOf('powershell.exe', words, deadline));
  }
  const ps = (columns: string) => outputOf('ps', ['-ww', '-Ao', columns], deadline);
  return parsePsInventory(...(await Promise.all([ps('pid=,ppid=,comm='), ps('pid=,args=')])));
}

/** This machine's processes. Only the browsers that name one of the folders, and their children, are inspected. */
export function nativeBrowserOps(folders: readonly string[]): BrowserProcessOps {
  /** Also those that have ended since: whoever asks for one wants to hear that it is dead. */
  const seen = new Map<number, Listed>();

  async function inspect(pid: number, deadline: number): Promise<BrowserProcessRow | 'dead' | null> {
    const found = await inspectAccountBrowserProcess(pid, deadline);
    const listed = seen.get(pid);
    // A living process that was never listed gives null, for its parent and image aren't known.
    if (found === 'dead' || !found || !listed) return found === 'dead' ? found : null;
    const argv = process.platform === 'linux' && found.argv.length > 0 ? splitRetitled(found.argv) : found.argv;
    return { pid, ppid: listed.ppid, image: listed.image, start: found.start, argv };
  }

  async function snapshot(deadline: number, captured: BrowserProcessRow[]): Promise<BrowserProcessRow[]> {
    const listed = await listAll(deadline);
    for (const row of listed) seen.set(row.pid, row);
    const candidates = listed.filter(
      ({ image, hint }) => browserImage(image) && folders.some((folder) => namesFolder(hint, folder, process.platform)),
    );
    const roots = [...candidates, ...captured].map(({ pid }) => pid);
    const relevant = new Set([...roots, ...collectDescendants(roots, listed)]);
    const rows = listed.map(async ({ pid, ppid, image }) => {
      const plain = { pid, ppid, image, start: 0, argv: [] };
      if (!relevant.has(pid)) return plain;
      const argv = captured.find((row) => row.pid === pid)?.argv ?? [];
      // A failed inspection keeps the row, with the arguments captured earlier, so that ownership
      // counts it as unknown instead of missing.
      return (await inspect(pid, deadline)) ?? { ...plain, argv, ownershipUnknown: true };
    });
    return (await Promise.all(rows)).filter((row) => row !== 'dead');
  }

  return {
    snapshot: (deadline, captured) => snapshot(deadline, captured).catch(() => null),
    inspect,
    signal(pid, signal) {
      try {
        process.kill(pid, signal);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw error; // ended with its parent just now
      }
    },
    sleep: (ms) => wait(ms),
    now: () => performance.now(),
  };
}
