import { existsSync } from 'node:fs';
import { accountTransitionBlocked } from '../../accounts/index.ts';
import { isBackendUpdateInFlight, isProfileRuntimeTransitioning, isRemoteMode } from '../../engine-state/index.ts';
import { profileExists } from '../../profile-paths/index.ts';
import type { GatewayRun } from '../run.ts';
import type { Duty } from './duties.ts';

/** Also false once Quorvel's own program is gone: the package's removal ends the gateways, perhaps while Quorvel is open. */
export const isHere = () => !isRemoteMode() && existsSync(process.execPath);

/** Whether the keeper may start gateways at all. */
export const mayStartAny = (run: GatewayRun): boolean =>
  run.restWanted === 0 &&
  !run.isShutDown() &&
  !accountTransitionBlocked() && // of the root's locks only this one: a sign-out holds another while it waits for the gateways
  !isBackendUpdateInFlight() &&
  isHere();

/** A restart that waits for the keeper isn't waited for in turn. */
export const mayStart = (run: GatewayRun, { profile }: Duty): boolean =>
  mayStartAny(run) &&
  profileExists(profile) &&
  !isProfileRuntimeTransitioning(profile) &&
  (!run.gatewayRestartByProfile.has(profile) || run.awaited.has(profile));
