/**
 * Each profile's API gateway: a process of the engine that outlives the application.
 *
 * - Whoever ends one just ends it, and holds the profile's lease while nothing may start. The keeper brings it back.
 * - `records/notes.ts` says of each whether it is wanted, or was stopped by its user. No other ending is noted.
 * - A start has three minutes: a slow computer isn't a hung engine. Who waits hears of it after half a minute.
 * - One whose settings change while it starts has half a minute in all: the earlier ones may be why it hangs.
 * - Nothing gets a signal, a key or a prompt before `ownership/` has proved it ours. Every doubt refuses.
 */
import { createGateways } from './gateways.ts';
import { createHandlers, type GatewayHandlersDeps } from './handlers.ts';

const gateways = createGateways();

/**
 * Whether a gateway is to run, and who sees to it: the keeper brings back each that is wanted and down, also one that was
 * ended here. So nobody else has to. `wantGateway` is for the user's own wish, which takes back a stop; `retryGateway` is for
 * settings that may have kept one from starting; `forgetGateway` is for a profile that is deleted.
 */
export const { keepGateways, leaveGateways, wantGateway, retryGateway, forgetGateway, whyGatewayIsDown } = gateways;

/** Wherever a profile is left out, the active one is meant. Whatever looks at a process answers later. */
export const {
  onGatewayStarted,
  startGateway,
  startGatewayDetailed,
  startGatewayWithRecovery,
  restartGateway,
  queueGatewayStop,
  stopGatewayAndWait,
  stopGatewayAndWaitResult,
  claimGatewayOwnership,
  isGatewayRunning,
  isGatewayStartPending,
  isGatewayWanted,
  isGatewayUp,
  isGatewayStopped,
  runningGatewayProfiles,
  runningManagedRuntimeProfiles,
  managedRuntimeNeedsRelayRestart,
} = gateways;

/** For whoever replaces the engine, or leaves the data root. */
export const {
  listLocalGatewayProfiles,
  listRootRetirementGatewayProfiles,
  gatewayRootRetirementState,
  whenGatewaysGiveWay,
  hasTrackedGatewayForInstall,
  hasActiveRootGatewayWork,
  isGatewayAtWork,
  stopGatewaysOfOtherRoots,
  backendInstallExclusivityResult,
} = gateways;

/** Whether a chat may use the API. */
export const { chatApiReadyProbe, setApiCacheFor, notifyProfileSwitched, ensureInitialized, stopHealthPolling } =
  gateways;

/** Whoever starts a profile's private server enters it here: it is then stopped and asked with the gateway. */
export const { privateServerClients, privateServerByProfile } = gateways;

export const createGatewayHandlers = (deps: GatewayHandlersDeps) => createHandlers(gateways, deps);

export { readApiGatewayActivity } from './api-activity.ts';
export { answersHealth, capabilityCacheKey, getApiAuthHeaders, getApiUrl, isApiServerReady } from './api-address.ts';
export { gatewayCliCommandArgs } from './command.ts';
export {
  buildGatewayEnv,
  type EnvironmentSnapshot,
  gatewayIdentityEnvironment,
  turnCommandEnvironment,
} from './environment.ts';
export { planAgainstLiveIdentity, planGatewaySpawnIdentityChange } from './identity-change.ts';
export { gatewaySettings } from './ownership/owner.ts';
export { getProfilePort } from './ports.ts';
export { createPromptHandlers } from './prompts.ts';
export { outdatedGateways } from './records/notes.ts';
export { recordedGatewayPid } from './records/pid-record.ts';
export type { GatewayStopResult } from './stop.ts';
