import { mkdir, readFile, readlink, rename, rm, writeFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { commandLine } from './command-line.ts';
import { adjustPreferences, isRecord } from './preferences.ts';

const LEFTOVER_ENDS_MS = 5000;

/** Makes the browser's folder ready for a start. Only for the holder of the instance lock. */
export async function prepareProfile(profile: string, placementKey: string, placement: object): Promise<void> {
  await mkdir(join(profile, 'Default'), { recursive: true });
  await waitForLeftover(profile);
  // Our own lock is the one that counts; with these the browser would wait behind a question after a change of host name.
  await Promise.all(
    ['SingletonLock', 'SingletonSocket', 'SingletonCookie'].map((name) => rm(join(profile, name), { force: true })),
  );
  const file = join(profile, 'Default', 'Preferences');
  const settings = await readSettings(file);
  if (!adjustPreferences(settings, placementKey, placement)) return;
  await writeFile(`${file}.new`, JSON.stringify(settings));
  await rename(`${file}.new`, file);
}

async function readSettings(file: string): Promise<Record<string, unknown>> {
  try {
    const settings: unknown = JSON.parse(await readFile(file, 'utf8'));
    return isRecord(settings) ? settings : {};
  } catch {
    return {}; // first start, or damaged: the browser itself begins anew then
  }
}

/**
 * After a killed application its browser ends by itself, but not at once. Two browsers on one folder would lose the
 * page's stored data, so the next start waits, and ends one that hangs.
 */
async function waitForLeftover(profile: string): Promise<void> {
  const pid = await leftoverBrowser(profile);
  if (pid === null) return;
  for (const end = Date.now() + LEFTOVER_ENDS_MS; Date.now() < end; await wait(50)) {
    if (!(await runsOn(pid, profile))) return;
  }
  process.kill(pid, 'SIGKILL');
}

/** The lock names host and process: "machine-1234". Windows has no such link, and its browser locks the folder itself. */
async function leftoverBrowser(profile: string): Promise<number | null> {
  const lock = await readlink(join(profile, 'SingletonLock')).catch(() => '');
  const pid = Number(lock.slice(`${hostname()}-`.length));
  if (!lock.startsWith(`${hostname()}-`) || !Number.isInteger(pid) || pid <= 1) return null;
  return (await runsOn(pid, profile)) ? pid : null;
}

/** True when that process is a browser on this folder, and not another program that got its number since. */
async function runsOn(pid: number, profile: string): Promise<boolean> {
  return (await commandLine(pid)).includes(`--user-data-dir=${profile}`);
}
