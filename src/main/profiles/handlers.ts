import type { profileChannels } from '../../bridge/channels/profiles.ts';
import type { Handlers, Served } from '../../bridge/index.ts';
import { alignRouteIfPossible } from '../cloud/index.ts';
import { deleteProfile, listProfiles, setActiveProfile } from '../engine-files/index.ts';
import { forgetGateway } from '../gateway/index.ts';
import { getActiveProfileNameSync } from '../profile-paths/index.ts';
import { captureRootLease } from '../roots/index.ts';
import { createProfile } from './create.ts';
import { pinProfile } from './first-run/bootstrap.ts';

export interface ProfileHandlersDeps {
  rootUnavailable(): boolean;
  isGatewayRunning(profile: string): Promise<boolean>;
  /** Doesn't wait, and does nothing when one runs. */
  startGateway(profile: string): unknown;
  /** What was issued or learned for the profile so far is out of date. */
  profileSwitched(): void;
  /** Its running processes still have the route of before. Never rejects. */
  routeMoved?(profile: string): Promise<unknown>;
  /** Gives the box a moment to bring the profile up to date. Never rejects. */
  activateBox?(profile: string): Promise<void>;
  /** Ends the profile's server and gateway and closes its store; false when one of them goes on. */
  letGoOfProfile(profile: string): Promise<boolean>;
  /** Counts the profile's usage so far; `work` then deletes its store. */
  countUsageBefore<T>(profile: string, work: () => Promise<T>): Promise<T>;
}

export function createProfileHandlers(deps: ProfileHandlersDeps): Served<typeof profileChannels> {
  /** One after the other: of two quick switches the later one must hold. */
  let lastSwitch: Promise<unknown> = Promise.resolve();

  function activate(name: string, runsHere: boolean): Promise<boolean> {
    const current = captureRootLease(deps.rootUnavailable);
    const done = lastSwitch.then(async () => {
      if (!current()) throw new Error('root-locked');
      if (!(await setActiveProfile(name))) return false;
      if (!current()) throw new Error('root-locked');
      if (runsHere) pinProfile(name);
      const isMoved = runsHere && alignRouteIfPossible(name);
      deps.profileSwitched();
      if (isMoved) await deps.routeMoved?.(name);
      await deps.activateBox?.(name);
      if (!current()) throw new Error('root-locked');
      if (runsHere) deps.startGateway(name);
      return true;
    });
    lastSwitch = done.catch(() => {}); // Its own caller hears of it.
    return done;
  }

  /** The engine goes on with another profile than the deleted one, and so does what follows its active profile. */
  async function remove(name: string) {
    const before = getActiveProfileNameSync();
    const result = await deleteProfile(name, deps);
    if (result.success) forgetGateway(name);
    const active = getActiveProfileNameSync();
    if (active !== before) {
      deps.profileSwitched();
      await deps.activateBox?.(active);
    }
    return result;
  }

  /** With an engine behind an address, the profiles stay those of this machine. */
  const onThisMachine = (runsHere: boolean): Handlers<typeof profileChannels> => ({
    'list-profiles': () => listProfiles(deps.isGatewayRunning),
    'create-profile': async (name, cloneFrom) => {
      const result = await createProfile(name, cloneFrom);
      if (runsHere && result.success && !cloneFrom) {
        pinProfile(name);
        alignRouteIfPossible(name);
      }
      return result;
    },
    'set-active-profile': (name) => activate(name, runsHere),
    'delete-profile': remove,
  });

  return {
    local: onThisMachine(true),
    http: onThisMachine(false),
    // Each request names its profile to the other machine, where nothing changes.
    ssh: {
      'set-active-profile'() {
        deps.profileSwitched();
        return true;
      },
    },
  };
}
