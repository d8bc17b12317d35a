import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { textWhenFree } from '../../platform/files/index.ts';

/** What the rules about folders need to know of the machine; a test gives its own. */
export interface Machine {
  platform: NodeJS.Platform;
  home: string;
  env: NodeJS.ProcessEnv;
}

export const thisMachine = (): Machine => ({ platform: process.platform, home: homedir(), env: process.env });

const HOME_SIGNS = ['ostrel-agent', 'gateway.pid', 'config.yaml', 'active_profile', '.env'];

const looksLikeOstrelHome = (dir: string) => HOME_SIGNS.some((sign) => existsSync(join(dir, sign)));

/** Where the engine lives when nobody said otherwise. */
export function defaultOstrelHome({ platform, home, env }: Machine = thisMachine()): string {
  const inHome = join(home, '.quorvel');
  if (platform !== 'win32' || !env.LOCALAPPDATA) return inHome;
  const inAppData = join(env.LOCALAPPDATA, 'quorvel');
  return !looksLikeOstrelHome(inAppData) && looksLikeOstrelHome(inHome) ? inHome : inAppData;
}

/** Inside the per-user data folder: the engine home that the user chose. */
export const HOME_OVERRIDE_FILE = 'quorvel-home.json';

export const ostrelHomeOverrideFile = (userData: string) => (userData ? join(userData, HOME_OVERRIDE_FILE) : '');

/** The engine home that the user chose and that still exists, or ''. */
export function readOstrelHomeOverride(userData: string): string {
  try {
    const stored = JSON.parse(textWhenFree(ostrelHomeOverrideFile(userData)));
    const chosen = typeof stored?.ostrelHome === 'string' ? stored.ostrelHome.trim() : '';
    return chosen && existsSync(chosen) ? chosen : '';
  } catch {
    // No file, or one that says nothing: the launch goes on with the usual home.
    return '';
  }
}
