import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { enginePaths } from '../engine-files/index.ts';
import { getArtifactCapabilities } from '../roots/index.ts';
import { offlineToolPaths } from './layout.ts';

/** Makes Python read and write UTF-8, whatever the system's language. */
export const PYTHON_UTF8_ENV = { PYTHONUTF8: '1', PYTHONIOENCODING: 'utf-8' } as const;

export const HIDDEN_SUBPROCESS_OPTIONS = { windowsHide: true } as const;

/** Arguments of `OSTREL_PYTHON` for a command of the engine. */
export function ostrelCliArgs(words: string[]): string[] {
  return [enginePaths.OSTREL_SCRIPT, ...words];
}

/** The search path for the engine's processes: the user's own, then the places where a desktop's session lacks tools. */
export function getEnhancedPath(): string {
  const shipped = offlineToolPaths(enginePaths.INSTALL_HOME, process.platform, getArtifactCapabilities().distribution);
  const usual =
    process.platform === 'win32' ? [] : [join(homedir(), '.local/bin'), '/opt/homebrew/bin', '/usr/local/bin'];
  const present = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return [...new Set([...present, ...shipped, ...usual])].join(delimiter);
}

/** How a command of the engine is run; the caller adds time limit and output. */
export function engineCommand(words: string[]) {
  return {
    program: enginePaths.OSTREL_PYTHON,
    args: ostrelCliArgs(words),
    cwd: enginePaths.OSTREL_REPO,
    env: {
      ...process.env,
      ...PYTHON_UTF8_ENV,
      PATH: getEnhancedPath(),
      HOME: homedir(),
      OSTREL_HOME: enginePaths.OSTREL_HOME,
    },
  };
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: these characters begin a terminal's control sequences.
const CONTROL = /\u001b\[[\d;]*[A-Za-z]|\u001b\][^\u0007]*\u0007|\u001b\(B|\r/g;

export function stripAnsi(text: string): string {
  return text.replace(CONTROL, '');
}
