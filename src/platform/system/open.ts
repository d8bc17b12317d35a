import { spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { dirname, isAbsolute, win32 } from 'node:path';
import { pathToFileURL } from 'node:url';

interface Command {
  program: string;
  args: string[];
  windowsVerbatimArguments?: true;
}

/** Hands an address to whatever the user opens such things with. */
function addressCommand(target: string, platform: NodeJS.Platform): Command {
  if (platform === 'darwin') return { program: 'open', args: [target] };
  if (platform !== 'win32') return { program: 'xdg-open', args: [target] };
  // Never through the command interpreter, for which an address may hold commands.
  return { program: 'rundll32.exe', args: ['url.dll,FileProtocolHandler', target] };
}

export const fileCommand = (path: string, platform: NodeJS.Platform): Command =>
  platform === 'win32' ? explorer(path) : addressCommand(path, platform);

/** The file manager also splits at commas, so the path stands in quotation marks of our own. No name there can hold one. */
function explorer(path: string, option = ''): Command {
  const args = [`${option}"${win32.normalize(path).replaceAll('"', '')}"`];
  return { program: 'explorer.exe', args, windowsVerbatimArguments: true };
}

export function revealCommand(path: string, platform: NodeJS.Platform): Command {
  if (platform === 'darwin') return { program: 'open', args: ['-R', path] };
  if (platform === 'win32') return explorer(path, '/select,');
  const file = pathToFileURL(path).href.replaceAll(',', '%2C'); // a comma would begin the next file
  const service = 'org.freedesktop.FileManager1';
  return {
    program: 'dbus-send',
    args: [
      '--session',
      '--print-reply',
      `--dest=${service}`,
      `/${service.replaceAll('.', '/')}`,
      `${service}.ShowItems`,
      `array:string:${file}`,
      'string:',
    ],
  };
}

export async function openAddress(address: string): Promise<void> {
  const failure = await run(addressCommand(new URL(address).href, process.platform));
  if (failure) throw new Error(failure);
}

const isThere = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

/** Error text, or '' when the file was opened. */
export async function openFile(path: string): Promise<string> {
  if (!isAbsolute(path)) return 'The path is not absolute';
  // Windows would show the user's documents instead.
  return (await isThere(path)) ? run(fileCommand(path, process.platform)) : 'There is no such file';
}

/** Shows the file in its folder; where the file manager can't, at least the folder. */
export async function reveal(path: string): Promise<void> {
  const isShown = (await isThere(path)) && !(await run(revealCommand(path, process.platform)));
  if (!isShown && process.platform !== 'darwin') await openFile(dirname(path));
}

const FAILS_WITHIN_MS = 5000;

/** Some of these programs stay until the opened one is closed, so whoever hasn't failed by then has worked. */
function run({ program, args, ...options }: Command): Promise<string> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { ...options, detached: true, stdio: ['ignore', 'ignore', 'pipe'] });
    let errors = '';
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      errors = (errors + text).slice(-500);
    });
    const timer = setTimeout(() => resolve(''), FAILS_WITHIN_MS);
    const end = (failure: string) => {
      clearTimeout(timer);
      resolve(failure);
    };
    child.on('error', (error) => end(error.message));
    // Windows' file manager ends with 1 even when all went well.
    child.on('exit', (code) => end(code && program !== 'explorer.exe' ? errors.trim() || `${program}: ${code}` : ''));
    child.unref();
  });
}
