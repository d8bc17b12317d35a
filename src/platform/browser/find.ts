import { accessSync, constants, readdirSync, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';

type Environment = Record<string, string | undefined>;

const LINUX = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'chromium-browser',
  'microsoft-edge-stable',
  'microsoft-edge',
];
const MACOS = ['Google Chrome', 'Microsoft Edge', 'Chromium'];
const WINDOWS = [
  String.raw`Google\Chrome\Application\chrome.exe`,
  String.raw`Microsoft\Edge\Application\msedge.exe`,
  String.raw`Chromium\Application\chrome.exe`,
];

/** Every place where a usable browser may be installed, the best first. */
export function browserPlaces(platform: NodeJS.Platform, env: Environment): string[] {
  if (platform === 'win32') {
    const folders = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter((folder) => folder);
    return WINDOWS.flatMap((program) => folders.map((folder) => win32.join(folder as string, program)));
  }
  if (platform === 'darwin') {
    const folders = ['/Applications', ...(env.HOME ? [posix.join(env.HOME, 'Applications')] : [])];
    return MACOS.flatMap((name) => folders.map((folder) => `${folder}/${name}.app/Contents/MacOS/${name}`));
  }
  const folders = (env.PATH ?? '').split(':').filter((folder) => posix.isAbsolute(folder));
  return LINUX.flatMap((name) => folders.map((folder) => posix.join(folder, name)));
}

export function findBrowser(platform = process.platform, env: Environment = process.env): string | null {
  const places = browserPlaces(platform, env);
  // An old Chrome may have been forgotten beside the Edge that Windows keeps current.
  const recent = platform === 'win32' && places.find((place) => isProgram(place) && isRecent(filesBeside(place)));
  return recent || places.find(isProgram) || null; // one that is too old says so itself
}

/** The first Chromium that has all that our page takes; `host.ts` asks the browser itself. */
const OLDEST = 140;

/** On Windows a folder beside the program is called after its version. One without is taken for recent. */
export function isRecent(names: string[]): boolean {
  const versions = names.flatMap((name) => /^(\d+)(?:\.\d+){3}$/.exec(name)?.[1] ?? []);
  return versions.length === 0 || versions.some((version) => Number(version) >= OLDEST);
}

function filesBeside(program: string): string[] {
  try {
    return readdirSync(win32.dirname(program));
  } catch {
    return []; // not ours to read
  }
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false; // not there, or not ours to run
  }
}
