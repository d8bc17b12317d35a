/*
 * Builds the object through which the rest of the application handles gateways. `createGateways`
 * makes one `GatewayRun` and binds it to functions of the neighbouring modules, which take it as
 * their first argument, so callers don't pass it themselves. Most of the binding is done by two
 * small helpers, one of which also fills in the profile. What the calls must know of each other
 * lies in the run, while the records on disk are shared by all runs on the same root.
 */
import type { GatewayStartResult } from '../../shared/engine/gateway.ts';
import {
  createWorkQuestion,
  type GatewayOwnershipProbe,
  gatewayOwnershipProbe,
  type InventoryBudget,
} from '../processes/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { keepGateways, leaveGateways } from './keeper/keep.ts';
import { retryGateway, wantGateway } from './keeper/wake.ts';
import { isManagedRuntimeRunning, managedRuntimeNeedsRelayRestart } from './managed-runtime.ts';
import { stopGatewaysOfOtherRoots } from './other-roots.ts';
import { endStrandedGateway } from './ownership/stranded.ts';
import { claimGatewayOwnership, isGatewayRunning, isGatewayWanted } from './ownership/vacancy.ts';
import * as profiles from './profiles.ts';
import { forgetGatewayNotes } from './records/notes.ts';
import * as restart from './restart.ts';
import { hasActiveRootGatewayWork, isGatewayAtWork } from './root-work.ts';
import { createGatewayRun, type GatewayRun } from './run.ts';
import { isGatewayStopped, isGatewayUp, whyGatewayIsDown } from './standing.ts';
import { answerInTime, startGateway, startGatewayDetailed } from './start/index.ts';
import { stopGatewayAndWait, stopGatewayAndWaitResult } from './stop.ts';

/** The gateways as one run of the application sees them. Wherever a profile is left out, the active one is meant. */
export function createGateways(probe: GatewayOwnershipProbe = gatewayOwnershipProbe) {
  // Made once per call, so the methods of one object work on the same run. A second
  // `createGateways` has a run of its own and doesn't share its duties or start listeners.
  const run = createGatewayRun(probe);

  // For operations that don't concern a single profile. `Rest` and `Result` are inferred, so the
  // bound method keeps the types of the operation, less the run.
  function ofRun<Rest extends unknown[], Result>(operation: (run: GatewayRun, ...rest: Rest) => Result) {
    return (...rest: Rest) => operation(run, ...rest);
  }

  // The profile is resolved at each call and not when the object is made, so a change of the
  // active one takes effect at once. `startGatewayDetailed('work', 700)` becomes
  // `startGatewayDetailed(run, 'work', 700)`, and with null in the first place the active profile
  // is put in.
  function ofProfile<Rest extends unknown[], Result>(
    operation: (run: GatewayRun, profile: string, ...rest: Rest) => Result,
  ) {
    return (profile?: string | null, ...rest: Rest) => operation(run, profileOrActive(profile), ...rest);
  }

  /** Whether no other instance of the application runs, which would go on using the engine that is replaced. */
  async function backendInstallExclusivityResult(budget?: InventoryBudget) {
    // Without an inventory `instances` is missing, and `undefined === 0` is false: not knowing
    // counts as not clean, and `cause` is passed on. An empty list gives true, a single instance
    // false.
    const { instances, cause } = await probe.getDesktopInventoryResult(budget);
    return { clean: instances?.length === 0, cause };
  }

  return {
    ...run.availability,
    privateServerClients: run.privateServerClients,
    privateServerByProfile: run.privateServerByProfile,

    keepGateways: ofRun(keepGateways),
    leaveGateways: ofRun(leaveGateways),
    wantGateway: ofProfile(wantGateway),
    retryGateway: ofProfile(retryGateway),
    askedInVain: ofProfile((run, profile, failure: GatewayStartResult) =>
      run.duties.askedInVain(profile, failure, performance.now()),
    ),
    // Clears both what the run holds in memory and what is noted. The name is required and isn't
    // replaced by the active profile, so a missing one can't wipe the notes of that profile.
    forgetGateway(profile: string): void {
      run.duties.forget(profile);
      forgetGatewayNotes(profile);
    },

    // Listeners are kept in a set, so adding the same function twice has it called once. `void`
    // keeps the set itself from the caller.
    onGatewayStarted: (listener: (profile: string) => void) => void run.startListeners.add(listener),
    startGateway: ofProfile(startGateway),
    startGatewayDetailed: ofProfile(startGatewayDetailed),
    answerInTime: ofProfile(answerInTime),
    startGatewayWithRecovery: ofProfile(restart.startGatewayWithRecovery),
    restartGateway: ofProfile(restart.restartGateway),
    queueGatewayStop: ofProfile(restart.queueGatewayStop),
    stopGatewayForGood: ofProfile(restart.stopGatewayForGood),
    endStrandedGateway: ofProfile(endStrandedGateway),
    stopGatewayAndWait: ofProfile(stopGatewayAndWait),
    stopGatewayAndWaitResult: ofProfile(stopGatewayAndWaitResult),

    claimGatewayOwnership: ofProfile(claimGatewayOwnership),
    isGatewayRunning: ofProfile(isGatewayRunning),
    // Written out because this function takes no run; `ofProfile` would hand it the run in place
    // of the profile.
    isGatewayWanted: (profile?: string | null) => isGatewayWanted(profileOrActive(profile)),
    isGatewayUp: ofProfile(isGatewayUp),
    isGatewayStopped: ofProfile(isGatewayStopped),
    whyGatewayIsDown: ofProfile(whyGatewayIsDown),
    isGatewayStartPending: ofProfile(profiles.isStartPending),
    managedRuntimeNeedsRelayRestart: ofProfile(managedRuntimeNeedsRelayRestart),
    runningGatewayProfiles: ofRun(profiles.runningGatewayProfiles),
    // `profilesWhere` needs the condition as a further argument, which is fixed here so that
    // callers pass nothing.
    runningManagedRuntimeProfiles: () => profiles.profilesWhere(run, isManagedRuntimeRunning),

    listLocalGatewayProfiles: ofRun(profiles.listLocalGatewayProfiles),
    listRootRetirementGatewayProfiles: ofRun(profiles.listRootRetirementGatewayProfiles),
    whenGatewaysGiveWay: ofRun(profiles.whenGatewaysGiveWay),
    gatewayRootRetirementState: ofProfile(profiles.gatewayRootRetirementState),
    hasTrackedGatewayForInstall: ofProfile(profiles.hasTrackedGatewayForInstall),
    hasActiveRootGatewayWork: ofRun(hasActiveRootGatewayWork),
    isGatewayAtWork: createWorkQuestion((profile) => isGatewayAtWork(run, profile)),
    stopGatewaysOfOtherRoots: ofRun(stopGatewaysOfOtherRoots),
    backendInstallExclusivityResult,
  };
}

/**
 * Derived from the returned object, so a method added there is part of the type without a second
 * declaration.
 */
export type Gateways = ReturnType<typeof createGateways>;
