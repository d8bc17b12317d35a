/**
 * The same tests with the application on the trial's Windows, which `scripts/try-windows.ts` names in the environment.
 * Drive Z: is this machine there, with the same paths.
 */
import { execFileSync } from 'node:child_process';
import { copyFileSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { namedRuntime } from '../scripts/start.ts';

type Command = [program: string, ...words: string[]];

/** What `scripts/try-windows.ts` tells. */
export interface WindowsForTests {
  /** Stands before a Windows program. */
  program: Command;
  /** Stands before a program of Linux there. */
  enter: Command;
  /** Node for Windows. */
  node: string;
}

const windows: WindowsForTests | undefined = JSON.parse(process.env.QUORVEL_TEST_WINDOWS || 'null') ?? undefined;

/** There the application's process has another number than here. */
export const onWindows = windows !== undefined;

export const pathThere = (path: string) => (windows ? `Z:${path.replaceAll('/', '\\')}` : path);

export const pathHere = <T>(path: T) =>
  windows && typeof path === 'string' && path.startsWith('Z:\\') ? path.slice(2).replaceAll('\\', '/') : path;

/** The runtime for an application of one user's own. */
export function runtimeIn(folder: string): string {
  if (!windows) return namedRuntime(folder);
  const named = join(folder, 'quorvel.exe');
  copyFileSync(windows.node, named); // Wine calls all links of a file by the name of one, as if they were one application
  return named;
}

/** What starts the application. `home` is its engine's home. */
export function commandFor(home: string, ...words: Command): Command {
  if (!windows) return words;
  const engine = join(home, 'ostrel-agent');
  // One that a test installed by itself lacks what Windows starts.
  if (existsSync(join(engine, 'venv')) && !existsSync(join(engine, 'venv/Scripts'))) {
    const [enter, ...inside] = windows.enter;
    execFileSync(enter, [...inside, '/opt/wine/add-launchers.sh', engine]);
  }
  return [...windows.program, ...words];
}

/** What runs a program of the engine's environment, which may need libraries that this system lacks. */
export const besideEngine = (...words: Command): Command => (windows ? [...windows.enter, ...words] : words);
