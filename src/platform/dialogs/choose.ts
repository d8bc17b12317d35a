import { execFile } from 'node:child_process';
import { resolve as withoutEndingSlash } from 'node:path';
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

/** Lets the user choose with the system's chooser: the path, null when cancelled, undefined when the system can show none. */
export async function chooseWithSystem(
  choice: Choice,
  { closed, onOpen }: Surroundings,
  platform = process.platform,
): Promise<string | null | undefined> {
  const end = new AbortController();
  void closed?.then(() => end.abort());
  for (const command of chooserCommands(choice, platform)) {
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

function run({ program, args, env, closed }: DialogCommand, signal: AbortSignal): Promise<string | null | undefined> {
  return new Promise((resolve) => {
    const options = { signal, windowsHide: true, env: { ...process.env, ...env } };
    execFile(program, args, options, (error, output) => {
      // Only the line's end is cut: a name may end in a blank.
      const path = error ? '' : output.replace(/\r?\n$/, '');
      if (path)
        resolve(withoutEndingSlash(path)); // macOS puts one behind a folder
      else resolve(!error || error.code === closed || signal.aborted ? null : undefined);
    });
  });
}
