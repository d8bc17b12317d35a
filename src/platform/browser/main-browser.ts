/**
 * The browser that draws the window: the system's own, with a profile of the application's.
 *
 * - What another program gives to it, as macOS does with links, goes to the user's own profile.
 */
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { WindowShape } from '../types.ts';
import { belongsOnX } from './display.ts';
import { findBrowser } from './find.ts';
import { firstPage, firstPlacement } from './first-page.ts';
import { browserFlags } from './flags.ts';
import { BrowserEnded, type Host, startHost } from './host.ts';
import { lastLook } from './last-look.ts';
import { leftoverBrowser, leftoverEnded, prepareProfile } from './profile.ts';

interface MainBrowserOptions {
  userData: string;
  shape: WindowShape;
  interfaceFolder: string;
  switches: ReadonlyMap<string, string | undefined>;
  headless: boolean;
  /** Nothing is started any more. */
  quitting(): boolean;
  onErrorOutput(text: string): void;
  onOutside(address: string): void;
}

const STARTS = 5;
const AGAIN_AFTER_MS = 1000;

export class NoBrowser extends Error {}

/**
 * Starts the browser, and again when it leaves without a word: one that was updated while it ran exchanges its program
 * at its next start, and restarts without our pipe.
 */
export async function startMainBrowser(options: MainBrowserOptions): Promise<Host> {
  for (let starts = 1; ; starts++) {
    try {
      return await startOnce(options);
    } catch (error) {
      const left = error instanceof BrowserEnded && error.code === 0 && error.silent;
      if (left && starts < STARTS) await wait(AGAIN_AFTER_MS);
      if (!left || starts === STARTS || options.quitting()) throw error;
    }
  }
}

/**
 * Finds the system's browser and starts it with the application's own profile. It runs when this returns: the caller
 * goes on loading its modules, and whatever was awaited here would wait for all of them.
 */
async function startOnce(options: MainBrowserOptions): Promise<Host> {
  const program = findBrowser();
  if (!program) throw new NoBrowser();
  const profile = profileFolder(program, options.userData, homedir());
  const leftover = leftoverBrowser(profile);
  if (leftover) await leftoverEnded(leftover, profile);
  const look = lastLook(options.userData);
  const { address, placementKey, script } = firstPage(options.shape.title, look.colour);
  prepareProfile(profile, placementKey, firstPlacement(options.shape));
  const flags = browserFlags({
    profile,
    firstPage: address,
    dark: look.dark,
    headless: options.headless,
    switches: options.switches,
    platform: process.platform,
    root: process.getuid?.() === 0,
  });
  const start = (...more: string[]) =>
    startHost({ ...options, program, flags: [...more, ...flags], firstScript: script });
  if (options.headless || options.switches.has('ozone-platform') || !belongsOnX(process.platform, process.env))
    return start();
  try {
    return await start('--ozone-platform=x11');
  } catch (error) {
    // Without the right to the X server it ends by itself.
    if (error instanceof BrowserEnded && error.code) return start();
    throw error;
  }
}

/** Chromium from a snap may not write to hidden folders. */
export function profileFolder(program: string, userData: string, home: string): string {
  if (!program.startsWith('/snap/')) return join(userData, 'browser');
  return join(home, 'snap', 'chromium', 'common', `quorvel-${basename(userData)}`);
}
