import { execFile } from 'node:child_process';
import { homedir } from 'node:os';
import { delimiter, join, posix, win32 } from 'node:path';
import { COMMAND_TOO_LONG } from '../../../shared/engine/command.ts';
import { HIDDEN_SUBPROCESS_OPTIONS } from '../../processes/index.ts';
import { enginePaths, normalizeProfileName } from '../../profile-paths/index.ts';
import { type ArtifactCapabilities, getArtifactCapabilities } from '../../roots/index.ts';
import { environmentFinisher } from '../settings/proxy.ts';

/** Makes Python take and give UTF-8 whatever the system's language is. */
export const PYTHON_UTF8_ENV = { PYTHONUTF8: '1', PYTHONIOENCODING: 'utf-8' };

/** What `OSTREL_PYTHON` is given to run the engine's command line with these words. */
export function ostrelCliArgs(words: readonly string[] = [], platform: NodeJS.Platform = process.platform): string[] {
  return [...(platform === 'win32' ? ['-m', 'ostrel_cli.main'] : [enginePaths.OSTREL_SCRIPT]), ...words];
}

/** The search path for engine processes. An application started from the desktop lacks what a terminal's profile adds. */
export function getEnhancedPath(platform: NodeJS.Platform = process.platform): string {
  const isWindows = platform === 'win32';
  const added = isWindows
    ? []
    : [join(homedir(), '.local', 'bin'), '/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', '/bin'];
  const tools = join(enginePaths.OSTREL_VENV, isWindows ? 'Scripts' : 'bin');
  const present = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  const shipped = offlineToolPaths(enginePaths.INSTALL_HOME, platform, getArtifactCapabilities().distribution);
  return [...new Set([tools, ...present, ...shipped, ...added])].join(delimiter);
}

/** Folders of the tools that the offline distribution brings along for the engine. */
export function offlineToolPaths(
  installHome: string,
  platform: NodeJS.Platform,
  distribution: ArtifactCapabilities['distribution'],
): string[] {
  if (distribution !== 'offline') return [];
  if (platform === 'linux') return ['office-tools/bin', 'node/bin', 'bin'].map((it) => posix.join(installHome, it));
  if (platform !== 'win32') return [];
  return ['libreoffice/program', 'poppler/Library/bin', 'qpdf/bin'].map((it) =>
    win32.join(installHome, 'office-tools', it),
  );
}

/** The beginning of every engine process's environment: callers add what theirs needs, and `environmentFinisher` ends it. */
export function engineEnvironment(): NodeJS.ProcessEnv {
  return {
    ...process.env,
    ...PYTHON_UTF8_ENV,
    PATH: getEnhancedPath(),
    HOME: homedir(),
    OSTREL_HOME: enginePaths.OSTREL_HOME,
  };
}

const MOST_OUTPUT = 16 * 1024 * 1024;

export interface EngineCommandResult {
  ok: boolean;
  output: string;
  /** What went wrong, in the command's own words where it has any. */
  error: string;
}

/** What stands before a command that is meant for a profile. Throws for a name that no profile can have. */
export function profileArgs(profile?: string): string[] {
  const name = normalizeProfileName(profile);
  return name ? ['-p', name] : [];
}

/** Only a command that hangs takes so long. One that is cut off may have done its work, and would be asked for again. */
export const COMMAND_LIMIT_MS = 60_000;

interface CommandOptions {
  /** 0 is no limit. */
  timeoutMs: number;
  env?: NodeJS.ProcessEnv;
  /** Whose proxy it gets; without it, that of the profile which the words name. */
  profile?: string;
}

const namedIn = ([option = '', name]: readonly string[]) => (['--profile', '-p'].includes(option) ? name : undefined);

let commandsAtWork = 0;
export const isEngineCommandAtWork = () => commandsAtWork > 0;

/** For whoever runs the engine's command line: until then the engine isn't replaced unasked. */
export async function untilCommandEnds<Result>(ended: Promise<Result>): Promise<Result> {
  commandsAtWork += 1;
  return ended.finally(() => (commandsAtWork -= 1));
}

/** Runs an engine command to its end. Never rejects. */
export async function runEngineCommand(
  words: readonly string[],
  { timeoutMs, env = engineEnvironment(), profile = namedIn(words) }: CommandOptions,
): Promise<EngineCommandResult> {
  const finish = await environmentFinisher(profile);
  const options = {
    ...HIDDEN_SUBPROCESS_OPTIONS,
    cwd: enginePaths.OSTREL_REPO,
    env: finish(env),
    timeout: timeoutMs,
    maxBuffer: MOST_OUTPUT,
  };
  const ended = new Promise<EngineCommandResult>((resolve) => {
    execFile(enginePaths.OSTREL_PYTHON, ostrelCliArgs(words), options, (failure, stdout, stderr) => {
      const output = stripAnsi(stdout);
      const error = failure ? stripAnsi(stderr).trim() || failure.message || 'Command failed' : '';
      resolve({ ok: !failure, output, error });
    });
  }).catch(({ code, message }) => {
    // Words that the system doesn't take are refused before anything is started.
    const tooLong = code === 'E2BIG' || code === 'ENAMETOOLONG';
    return { ok: false, output: '', error: tooLong ? COMMAND_TOO_LONG : message };
  });
  return untilCommandEnds(ended);
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: terminal control sequences are made of them.
const ANSI_RE = /\x1b\[[\d;]*[A-Za-z]|\x1b\][^\x07]*\x07|\x1b\(B|\r/g;

/** The text without terminal control sequences. */
export function stripAnsi(text: string): string {
  return text.replace(ANSI_RE, '');
}
