import { existsSync, mkdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fieldsOf, jsonOf } from '../../shared/record.ts';
import { moveInPlace, textWhenFree } from '../files/index.ts';
import { commandLine } from './command-line.ts';
import { adjustPreferences } from './preferences.ts';

const LEFTOVER_ENDS_MS = 5000;

/** Makes the browser's folder ready for a start. Only for the holder of the instance lock. */
export function prepareProfile(profile: string, placementKey: string, placement: object): void {
  mkdirSync(join(profile, 'Default'), { recursive: true });
  // Our own lock is the one that counts; with these the browser would wait behind a question after a change of host name.
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie'])
    rmSync(join(profile, name), { force: true });
  const file = join(profile, 'Default', 'Preferences');
  let text = '';
  try {
    text = textWhenFree(file);
  } catch {
    if (existsSync(file)) return; // held for long: it is as the last start left it
  }
  const settings = fieldsOf(jsonOf(text)); // of a damaged file nothing, as the browser itself would
  if (!adjustPreferences(settings, placementKey, placement)) return;
  writeFileSync(`${file}.new`, JSON.stringify(settings));
  moveInPlace(`${file}.new`, file);
}

/** The browser of a killed application that still runs on the folder. It ends by itself, but not at once. */
export function leftoverBrowser(profile: string): number | null {
  // The lock names host and process: "machine-1234". Windows has no such link, and its browser locks the folder itself.
  const pid = Number(lockOf(profile).slice(`${hostname()}-`.length));
  return Number.isInteger(pid) && pid > 1 && runsOn(pid, profile) ? pid : null;
}

/** Two browsers on one folder would lose the page's stored data, so the next start waits, and ends one that hangs. */
export async function leftoverEnded(pid: number, profile: string): Promise<void> {
  for (const end = Date.now() + LEFTOVER_ENDS_MS; Date.now() < end; await wait(50)) {
    if (!runsOn(pid, profile)) return;
  }
  if (runsOn(pid, profile)) process.kill(pid, 'SIGKILL');
}

function lockOf(profile: string): string {
  try {
    const lock = readlinkSync(join(profile, 'SingletonLock'));
    return lock.startsWith(`${hostname()}-`) ? lock : '';
  } catch {
    return ''; // closed in order
  }
}

/** True when that process is a browser on this folder, and not another program that got its number since. */
function runsOn(pid: number, profile: string): boolean {
  return commandLine(pid).includes(`--user-data-dir=${profile}`);
}
