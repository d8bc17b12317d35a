import { execFile } from 'node:child_process';
import { type Choice, chooserCommands } from './chooser-commands.ts';
import type { DialogCommand } from './dialog-command.ts';

/**
 * Lets the user choose with the system's chooser: the path, null when cancelled, undefined when the system has none.
 * The chooser goes when its window does.
 */
export async function chooseWithSystem(choice: Choice, closed?: Promise<void>): Promise<string | null | undefined> {
  const end = new AbortController();
  void closed?.then(() => end.abort());
  for (const command of chooserCommands(choice, process.platform)) {
    const path = await run(command, end.signal);
    if (path !== undefined) return path;
  }
  return undefined;
}

function run({ program, args, env }: DialogCommand, signal: AbortSignal): Promise<string | null | undefined> {
  return new Promise((resolve) => {
    execFile(program, args, { signal, env: { ...process.env, ...env }, windowsHide: true }, (error, output) => {
      if (error?.code === ('ENOENT' as unknown)) resolve(undefined);
      // Only the line's end is cut: a name may end in a blank.
      else resolve(error ? null : output.replace(/\r?\n$/, '') || null);
    });
  });
}
