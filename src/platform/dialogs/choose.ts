import { execFile } from 'node:child_process';
import { type Choice, chooserCommands } from './chooser-commands.ts';
import type { DialogCommand } from './dialog-command.ts';

/** Presses within this time of its opening are those that opened it. */
const NEW_FOR_MS = 1000;

interface Surroundings {
  /** The chooser goes when its window does. */
  closed?: Promise<void> | undefined;
  /** Gets what brings the chooser back to the front. */
  onOpen(raise: () => void): void;
}

/** Lets the user choose with the system's chooser: the path, null when cancelled, undefined when the system has none. */
export async function chooseWithSystem(
  choice: Choice,
  { closed, onOpen }: Surroundings,
): Promise<string | null | undefined> {
  const end = new AbortController();
  void closed?.then(() => end.abort());
  for (const command of chooserCommands(choice, process.platform)) {
    const path = await show(command, end.signal, onOpen);
    if (path !== undefined) return path;
  }
  return undefined;
}

/** No system lets one program raise another's window, but a new one opens in front. */
async function show(command: DialogCommand, end: AbortSignal, onOpen: Surroundings['onOpen']) {
  for (;;) {
    const again = new AbortController();
    const opened = performance.now();
    onOpen(() => performance.now() - opened > NEW_FOR_MS && again.abort());
    const path = await run(command, AbortSignal.any([end, again.signal]));
    if (path !== null || !again.signal.aborted || end.aborted) return path;
  }
}

function run({ program, args, env }: DialogCommand, signal: AbortSignal): Promise<string | null | undefined> {
  return new Promise((resolve) => {
    execFile(program, args, { signal, env: { ...process.env, ...env } }, (error, output) => {
      if (error?.code === ('ENOENT' as unknown)) resolve(undefined);
      // Only the line's end is cut: a name may end in a blank.
      else resolve(error ? null : output.replace(/\r?\n$/, '') || null);
    });
  });
}
