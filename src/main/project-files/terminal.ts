import { spawn } from 'node:child_process';
import { isAbsolute, win32 } from 'node:path';
import { canReadDirectory } from './read-directory.ts';

type Command = [program: string, ...args: string[]];

const LINUX_TERMINALS = [
  'x-terminal-emulator',
  'gnome-terminal',
  'konsole',
  'xfce4-terminal',
  'mate-terminal',
  'xterm',
];
const FAILS_WITHIN_MS = 700;

/** What to try, in order. Each is started in the folder, so no command interpreter ever sees its name. */
export function terminalCommands(folder: string, platform: NodeJS.Platform, env: NodeJS.ProcessEnv): Command[] {
  if (platform === 'darwin') return [['/usr/bin/open', '-a', 'Terminal', folder]];
  if (platform !== 'win32') return LINUX_TERMINALS.map((program) => [program]);
  // By whole paths: Windows would look for a bare name in the project's folder first.
  const system = win32.join(env.SystemRoot ?? 'C:\\Windows', 'System32');
  const classic: Command = [
    win32.join(system, 'conhost.exe'),
    win32.join(system, 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
  ];
  if (!env.LOCALAPPDATA) return [classic];
  return [[win32.join(env.LOCALAPPDATA, 'Microsoft', 'WindowsApps', 'wt.exe'), '-d', '.'], classic];
}

/** False when there is no such folder, or no terminal starts. */
export async function openTerminal(folder: string): Promise<boolean> {
  if (!isAbsolute(folder) || !(await canReadDirectory(folder))) return false;
  for (const command of terminalCommands(folder, process.platform, process.env)) {
    if (await starts(command, folder)) return true;
  }
  return false;
}

/** Some hand over to a running terminal and end; others stay as long as their window. */
function starts([program, ...args]: Command, cwd: string): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { cwd, env: { ...process.env, PWD: cwd }, detached: true, stdio: 'ignore' });
    setTimeout(resolve, FAILS_WITHIN_MS, true).unref();
    child.on('error', () => resolve(false));
    child.on('exit', (code) => resolve(code === 0));
    child.unref();
  });
}
