/** How a tool that was found is started without a shell. Windows' scripts need the command interpreter. */
import { existsSync } from 'node:fs';
import { win32 } from 'node:path';

export interface ResolvedCommand {
  command: string;
  windowsScript: boolean;
}

export interface CommandInvocation {
  command: string;
  args: string[];
  windowsVerbatimArguments?: true;
}

export const isWindowsCommandScript = (command: string) => /\.(?:cmd|bat)$/i.test(command);

/**
 * A tool on Windows' search path: a real program before a script, and a script before anything else. `where.exe` isn't
 * asked: it speaks in the system's code page, where many a user's folder is lost.
 */
export function findOnWindowsPath(name: string, path: string, exists = existsSync): ResolvedCommand | undefined {
  const folders = path.split(';').map((folder) => folder.replaceAll('"', ''));
  const found = folders
    .filter(win32.isAbsolute)
    .flatMap((folder) => ['.exe', '.cmd', '.bat', ''].map((ending) => win32.join(folder, name + ending)))
    .filter((file) => exists(file));
  const command = found.find((line) => /\.exe$/i.test(line)) ?? found.find(isWindowsCommandScript) ?? found[0];
  return command ? { command, windowsScript: isWindowsCommandScript(command) } : undefined;
}

const quoteWindowsCmdArg = (text: string) => `"${text.replaceAll('"', '\\"')}"`;

export function createCommandInvocation(
  { command, windowsScript }: ResolvedCommand,
  args: string[],
): CommandInvocation {
  if (!windowsScript) return { command, args };
  const line = `"${[command, ...args].map(quoteWindowsCmdArg).join(' ')}"`;
  return { command: process.env.ComSpec || 'cmd.exe', args: ['/d', '/s', '/c', line], windowsVerbatimArguments: true };
}

const WITH_HIDDEN_CONSOLE =
  "require('child_process').spawn(process.execPath, process.argv.slice(1), { stdio: 'inherit', windowsHide: true })" +
  ".on('exit', (code) => process.exit(code ?? 1))";

/**
 * What Node is given for a script that outlives us. On Windows such a process has no console, so each program that it
 * starts would open one on the screen: there it only starts the real one, with a hidden console for all of them.
 */
export const lastingScript = (script: string[], platform = process.platform) =>
  platform === 'win32' ? ['-e', WITH_HIDDEN_CONSOLE, '--', ...script] : script;

/** On Windows npm's own module is run by Node where it can be found, which spares the interpreter's quoting. */
export function createNpmCommandInvocation(
  npm: ResolvedCommand,
  args: string[],
  platform = process.platform,
  exists: (file: string) => boolean = existsSync,
): CommandInvocation {
  const beside = (...names: string[]) => names.map((name) => win32.join(win32.dirname(npm.command), name)).find(exists);
  const module = platform === 'win32' && beside('node_modules/npm/bin/npm-cli.js', 'npm-cli.js');
  if (!module) return createCommandInvocation(npm, args);
  return { command: beside('node.exe', '../../../node.exe') ?? 'node', args: [module, ...args] };
}
