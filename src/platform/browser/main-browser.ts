import { readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { WindowShape } from '../types.ts';
import { belongsOnX } from './display.ts';
import { findBrowser } from './find.ts';
import { firstPage, firstPlacement } from './first-page.ts';
import { browserFlags } from './flags.ts';
import { BrowserEnded, type Host, startHost } from './host.ts';
import { leftoverBrowser, leftoverEnded, prepareProfile } from './profile.ts';

interface MainBrowserOptions {
  userData: string;
  shape: WindowShape;
  interfaceFolder: string;
  switches: ReadonlyMap<string, string | undefined>;
  headless: boolean;
  onErrorOutput(text: string): void;
  onOutside(address: string): void;
}

const COLOUR = /^[\w(),./ %-]{1,60}$/;

export class NoBrowser extends Error {}

/**
 * Finds the system's browser and starts it with the application's own profile. It runs when this returns: the caller
 * goes on loading its modules, and whatever was awaited here would wait for all of them.
 */
export async function startMainBrowser(options: MainBrowserOptions): Promise<Host> {
  const program = findBrowser();
  if (!program) throw new NoBrowser();
  const profile = profileFolder(program, options.userData, homedir());
  const leftover = leftoverBrowser(profile);
  if (leftover) await leftoverEnded(leftover, profile);
  const { address, placementKey } = firstPage(options.shape.title, rememberedColour(options.userData));
  prepareProfile(profile, placementKey, firstPlacement(options.shape));
  const flags = browserFlags({
    profile,
    firstPage: address,
    headless: options.headless,
    switches: options.switches,
    platform: process.platform,
    root: process.getuid?.() === 0,
  });
  const start = (...more: string[]) => startHost({ ...options, program, flags: [...more, ...flags] });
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

/** Keeps the page's background for the first moment of the next start, which does without it where it can't be written. */
export async function rememberColour(userData: string, colour: unknown): Promise<void> {
  if (typeof colour !== 'string' || !COLOUR.test(colour)) return;
  await writeFile(colourFile(userData), colour).catch(() => {});
}

function rememberedColour(userData: string): string | null {
  try {
    const colour = readFileSync(colourFile(userData), 'utf8');
    return COLOUR.test(colour) ? colour : null; // it goes on the browser's command line, which has a limit
  } catch {
    return null; // first start
  }
}

const colourFile = (userData: string) => join(userData, 'first-colour');

/** Chromium from a snap may not write to hidden folders. */
export function profileFolder(program: string, userData: string, home: string): string {
  if (!program.startsWith('/snap/')) return join(userData, 'browser');
  return join(home, 'snap', 'chromium', 'common', `quorvel-${basename(userData)}`);
}
