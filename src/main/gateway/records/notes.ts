/**
 * What must still be known of gateways after this run was killed, since they outlive it. Each list has a file of its own in
 * the data root.
 */
import { join } from 'node:path';
import { removeWhenFree, textWhenFree } from '../../../platform/files/index.ts';
import { enginePaths, isValidProfileName, profileExists } from '../../profile-paths/index.ts';
import { safeWriteFile } from '../../shared-files/index.ts';

function createList(name: string) {
  const file = () => join(enginePaths.OSTREL_HOME, name);

  function read(): string[] {
    try {
      const listed: unknown[] = JSON.parse(textWhenFree(file()));
      return listed.filter(isValidProfileName) as string[];
    } catch {
      return []; // there is none yet
    }
  }

  function write(profiles: string[]): void {
    try {
      if (profiles.length > 0) safeWriteFile(file(), JSON.stringify(profiles));
      else removeWhenFree(file());
    } catch (error) {
      console.warn(`[gateway] ${name} is not on the disk:`, error);
    }
  }

  return {
    all: () => read().filter(profileExists),
    has: (profile: string) => read().includes(profile),
    add(profile: string): void {
      const listed = read();
      if (!listed.includes(profile)) write([...listed, profile]);
    },
    remove(profile: string): void {
      const listed = read();
      if (listed.includes(profile)) write(listed.filter((other) => other !== profile));
    },
  };
}

/** They ran, and the application owes them a start: their messengers and schedules are silent. */
export const pausedGateways = createList('.paused-gateways.json');

/** Their user has stopped them, and only the user starts them again. */
export const stoppedGateways = createList('.stopped-gateways.json');

/** Their settings have changed since they were started, so they are renewed once they are idle. */
export const outdatedGateways = createList('.outdated-gateways.json');

/** For whoever is about to end a gateway, or finds that it went down. */
export function oweGateway(profile: string): void {
  if (!stoppedGateways.has(profile)) pausedGateways.add(profile);
}

/** The user wants it to run: should it not come up now, the application tries again. */
export function wantGateway(profile: string): void {
  stoppedGateways.remove(profile);
  pausedGateways.add(profile);
}

/** For a profile that is deleted: another one may get its name. */
export function forgetGatewayNotes(profile: string): void {
  for (const list of [pausedGateways, stoppedGateways, outdatedGateways]) list.remove(profile);
}
