import { readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { WindowShape } from '../types.ts';
import { findBrowser } from './find.ts';
import { firstPage, firstPlacement } from './first-page.ts';
import { browserFlags } from './flags.ts';
import { type Host, startHost } from './host.ts';
import { prepareProfile } from './profile.ts';

interface MainBrowserOptions {
  userData: string;
  shape: WindowShape;
  interfaceFolder: string;
  switches: ReadonlyMap<string, string | undefined>;
  headless: boolean;
  onErrorOutput(text: string): void;
  onOutside(address: string): void;
}

export class NoBrowser extends Error {}

/** Finds the system's browser and starts it with the application's own profile. */
export async function startMainBrowser(options: MainBrowserOptions): Promise<Host> {
  const program = findBrowser();
  if (!program) throw new NoBrowser();
  const profile = profileFolder(program, options.userData, homedir());
  const colour = await readFile(colourFile(options.userData), 'utf8').catch(() => null); // none before the first start
  const { address, placementKey } = firstPage(options.shape.title, colour);
  await prepareProfile(profile, placementKey, firstPlacement(options.shape));
  const flags = browserFlags({
    profile,
    firstPage: address,
    headless: options.headless,
    switches: options.switches,
    platform: process.platform,
    root: process.getuid?.() === 0,
  });
  return startHost({ ...options, program, flags });
}

/** Keeps the page's background for the first moment of the next start. */
export async function rememberColour(userData: string, colour: unknown): Promise<void> {
  if (typeof colour !== 'string' || !/^[\w(),./ %-]{1,60}$/.test(colour)) return;
  await writeFile(colourFile(userData), colour);
}

const colourFile = (userData: string) => join(userData, 'first-colour');

/** Chromium from a snap may not write to hidden folders. */
export function profileFolder(program: string, userData: string, home: string): string {
  if (!program.startsWith('/snap/')) return join(userData, 'browser');
  return join(home, 'snap', 'chromium', 'common', `quorvel-${basename(userData)}`);
}
