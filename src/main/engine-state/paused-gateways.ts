/**
 * The gateways that the application has stopped for work of its own. Messengers and schedules fall silent without them,
 * so their list lies on the disk until they run again: the next start takes it up when this one is killed.
 */
import { join } from 'node:path';
import { removeWhenFree, textWhenFree } from '../../platform/files/index.ts';
import { enginePaths, isValidProfileName, profileExists } from '../profile-paths/index.ts';
import { safeWriteFile } from '../shared-files/index.ts';

const listFile = () => join(enginePaths.OSTREL_HOME, '.paused-gateways.json');

export function pausedGateways(): string[] {
  try {
    const listed: unknown[] = JSON.parse(textWhenFree(listFile()));
    return listed.filter((name) => isValidProfileName(name) && profileExists(name)) as string[];
  } catch {
    return []; // none are paused
  }
}

function writeList(profiles: string[]): void {
  try {
    if (profiles.length > 0) safeWriteFile(listFile(), JSON.stringify(profiles));
    else removeWhenFree(listFile());
  } catch (error) {
    console.warn('[gateway] the list of paused gateways is not on the disk:', error);
  }
}

/** Gives them together with those that are owed already. */
export function notePausedGateways(profiles: string[]): string[] {
  const listed = pausedGateways();
  const all = [...new Set([...listed, ...profiles])];
  if (all.length > listed.length) writeList(all);
  return all;
}

/** They run again, or are no longer wanted. */
export function forgetPausedGateways(profiles: string[]): void {
  const listed = pausedGateways();
  const left = listed.filter((profile) => !profiles.includes(profile));
  if (left.length < listed.length) writeList(left);
}
