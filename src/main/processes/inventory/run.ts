import type { InventoryTimer } from './timer.ts';
import type { InventoryCause, InventoryMachine } from './types.ts';

/** One inventory on its way. */
export interface InventoryRun {
  machine: InventoryMachine;
  /** What each question to the system may take. */
  limitMs: number;
  /** On the monotonic clock. */
  deadline: number;
  timer?: InventoryTimer;
  /** Why there is no list, if the inventory ends here. */
  cause: InventoryCause;
}

export const isOver = ({ deadline }: InventoryRun) => performance.now() >= deadline;

/** The output of a command, as long as the time lasts; null for none. `onFailed` hears of a command that didn't work. */
export async function runInventoryCommand(
  run: InventoryRun,
  command: string,
  args: string[],
  onFailed?: () => void,
): Promise<string | null> {
  const left = Math.floor(run.deadline - performance.now());
  if (left < 1) return null;
  run.timer?.enter('query');
  run.timer?.transport(/wmic\.exe$/i.test(command) ? 'wmic' : /cscript\.exe$/i.test(command) ? 'cscript' : 'ps');
  const { status, stdout } = await run.machine.spawn(command, args, left);
  if (status !== 0) {
    onFailed?.();
    return null;
  }
  run.timer?.enter('decode');
  const text = decode(stdout);
  return isOver(run) ? null : text;
}

function decode(bytes: Buffer): string | null {
  try {
    return new TextDecoder(bytes.includes(0) ? 'utf-16le' : 'utf-8', { fatal: true }).decode(bytes).trim();
  } catch {
    return null; // some other encoding: no row of it could be trusted
  }
}

/** Hundredths of a second; throws when the text is no date. */
export function startTimeOf(date: string): number {
  const startTime = Math.round(Date.parse(date) / 10);
  if (!Number.isSafeInteger(startTime) || startTime <= 0) throw new Error('a process without a start');
  return startTime;
}

/** What follows the application's name in a command line that is one text. */
export function behindExecutable(commandLine: string, names: string[]): string | undefined {
  const name = names.find((candidate) => commandLine.startsWith(`${candidate} `));
  return name && commandLine.slice(name.length).trimStart();
}
