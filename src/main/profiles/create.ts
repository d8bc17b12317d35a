import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { moveWhenFree } from '../../platform/files/index.ts';
import { type ProfileCreateResult, profileRefused } from '../../shared/engine/profiles.ts';
import { clonedOwnership, inheritOwnership } from '../box-manifest/index.ts';
import { managedDefaultProofForClone } from '../cloud/index.ts';
import { withoutMessengers } from '../engine-files/index.ts';
import { forgetGateway } from '../gateway/index.ts';
import { pidIsAlive } from '../processes/index.ts';
import { enginePaths, isValidProfileName, profileExists, profileHome, profilePaths } from '../profile-paths/index.ts';
import { inYamlFile, isPipe, openYaml, safeWriteFile, settledBytes, sharedText } from '../shared-files/index.ts';

/** No profile's name begins with a dot, so nobody takes such a folder for one. */
const UNFINISHED = /^\.new-(\d+)-/;
/** Node could make such a folder on Windows, but the engine and the Explorer would take it for a device. */
const DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)$/;

/**
 * Makes a profile, whole or not at all. A clone gets its source's settings and keys; conversations, memory and sign-ins
 * stay with the original.
 */
export async function createProfile(
  name: string,
  cloneFrom?: string | null,
  platform = process.platform,
): Promise<ProfileCreateResult> {
  const refused = refusedName(name, platform);
  if (refused) return refused;
  if (cloneFrom && !(isValidProfileName(cloneFrom) && profileExists(cloneFrom))) {
    return profileRefused('profile-not-found');
  }
  const lacksKeys = Boolean(cloneFrom) && isPipe(profilePaths(cloneFrom).envFile);
  const result = await create(name, cloneFrom, (folder) => {
    const files = cloneFrom ? clonedFiles(cloneFrom, name) : { 'config.yaml': '' };
    for (const [file, text] of Object.entries(files)) {
      safeWriteFile(join(folder, file), text || `# The ${file === '.env' ? 'keys' : 'settings'} of this profile.\n`);
    }
  });
  return result.success && lacksKeys ? { ...result, lacksKeys } : result;
}

/** The same for a profile whose files `fill` puts into its folder, which is hidden until then. */
export async function createFilledProfile(
  name: string,
  fill: (folder: string) => Promise<void>,
): Promise<ProfileCreateResult> {
  return refusedName(name, process.platform) ?? create(name, undefined, fill);
}

async function create(
  name: string,
  cloneFrom: string | null | undefined,
  fill: (folder: string) => void | Promise<void>,
): Promise<ProfileCreateResult> {
  let unfinished: string | undefined;
  try {
    unfinished = beginUnfinished();
    await fill(unfinished);
    recordBoxEntries(name, cloneFrom);
    forgetGateway(name); // Of an earlier one with this name, which was deleted from a terminal.
    await moveWhenFree(unfinished, profileHome(name));
    return { success: true, id: name };
  } catch (error) {
    // Left over it stays hidden, and a later start removes it.
    if (unfinished) await rm(unfinished, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
    return { success: false, error: (error as Error).message };
  }
}

function refusedName(name: string, platform: NodeJS.Platform): ProfileCreateResult | undefined {
  if (!isValidProfileName(name)) return profileRefused('profile-name-invalid');
  if (platform === 'win32' && DEVICE.test(name)) return profileRefused('profile-name-reserved');
  if (name === 'default' || existsSync(profileHome(name))) return profileRefused('profile-exists');
  return undefined;
}

function beginUnfinished(): string {
  mkdirSync(enginePaths.PROFILES_DIR, { recursive: true, mode: 0o700 });
  removeUnfinishedProfiles();
  return mkdtempSync(join(enginePaths.PROFILES_DIR, `.new-${process.pid}-`));
}

/** Taken for the user's own, a box's entries in a clone would be in conflict, outlive a disconnect and hide all usage. */
function recordBoxEntries(name: string, cloneFrom?: string | null): void {
  try {
    inheritOwnership(name, cloneFrom);
  } catch (error) {
    // A damaged record has switched the box off, and is no reason to refuse a profile.
    console.warn("[profiles] the box's entries aren't recorded:", (error as Error).name);
  }
}

/** Without the gateway's port and the messengers' variables, and without what a secret manager keeps off the disk. */
function clonedFiles(source: string, name: string): Record<string, string> {
  const { configFile, envFile } = profilePaths(source);
  const config = inYamlFile(configFile, () => {
    const session = openYaml(textOf(configFile));
    session.remove('platforms.api_server.extra.port');
    const proof = managedDefaultProofForClone(source, name);
    if (proof) session.set('model.desktop_managed_default_proof', proof);
    return session.text();
  });
  const env = isPipe(envFile) ? '' : withoutMessengers(textOf(envFile));
  return { 'config.yaml': config, '.env': env, ...clonedOwnership(source) };
}

function textOf(file: string): string {
  const bytes = settledBytes(file);
  return bytes ? sharedText(bytes, file) : '';
}

/** What a creation that was killed has left may hold keys, and a whole agent's conversations. */
export function removeUnfinishedProfiles(): void {
  if (!existsSync(enginePaths.PROFILES_DIR)) return;
  for (const name of readdirSync(enginePaths.PROFILES_DIR)) {
    const pid = UNFINISHED.exec(name)?.[1];
    if (pid && !pidIsAlive(Number(pid))) rmSync(join(enginePaths.PROFILES_DIR, name), { recursive: true, force: true });
  }
}
