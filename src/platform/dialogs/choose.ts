import { execFile } from 'node:child_process';
import { type Choice, type ChooserCommand, chooserCommands } from './chooser-commands.ts';

/** Lets the user choose with the system's chooser: the path, null when cancelled, undefined when the system has none. */
export async function chooseWithSystem(choice: Choice): Promise<string | null | undefined> {
  for (const command of chooserCommands(choice, process.platform)) {
    const path = await run(command);
    if (path !== undefined) return path;
  }
  return undefined;
}

function run({ program, args, env }: ChooserCommand): Promise<string | null | undefined> {
  return new Promise((resolve) => {
    execFile(program, args, { env: { ...process.env, ...env } }, (error, output) => {
      if (error?.code === ('ENOENT' as unknown)) resolve(undefined);
      // Only the line's end is cut: a name may end in a blank.
      else resolve(error ? null : output.replace(/\r?\n$/, '') || null);
    });
  });
}
