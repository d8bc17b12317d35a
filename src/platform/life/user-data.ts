import { posix, win32 } from 'node:path';

type Environment = Record<string, string | undefined>;

/** Where the system wants an application to keep a user's data. */
export function defaultUserData(name: string, home: string, platform: NodeJS.Platform, env: Environment): string {
  if (platform === 'win32') return win32.join(env.APPDATA || win32.join(home, 'AppData', 'Roaming'), name);
  if (platform === 'darwin') return posix.join(home, 'Library', 'Application Support', name);
  return posix.join(env.XDG_CONFIG_HOME || posix.join(home, '.config'), name);
}
