import { setTimeout as wait } from 'node:timers/promises';
import type { GatewayOwnershipCode, GatewayStartResult } from '../../../shared/engine/gateway.ts';
import { isRelaunchPending } from '../../accounts/index.ts';
import { currentOrgRuntimeContext, managedRelayEnv, ORG_RUNTIME_POLICY_UNAVAILABLE } from '../../cloud/index.ts';
import { prepareProfileForStart } from '../../engine-files/index.ts';
import {
  isBackendUpdateInFlight,
  isProfileRuntimeTransitioning,
  isRemoteMode,
  MODEL_ENVIRONMENT_TRANSITIONING,
  ownsProfileRuntimeTransition,
  type RuntimeTransitionLease,
} from '../../engine-state/index.ts';
import { enginePaths, profileExists, profileHome } from '../../profile-paths/index.ts';
import { canSpawnGateway, gatewayLogPath, getGatewaySpawnError } from '../command.ts';
import { requireInstalledOrgGatewayCapability } from '../org-capability.ts';
import { candidateMatchesGateway } from '../ownership/candidate.ts';
import { inspectGatewayOwnership } from '../ownership/inspect.ts';
import {
  recordGatewayOwnerRuntimeIdentity,
  removeCurrentGatewayOwnerSidecar,
  reserveGateway,
} from '../ownership/owner.ts';
import { isGatewayRunning, prepareGatewayVacancy } from '../ownership/vacancy.ts';
import { getProfilePort } from '../ports.ts';
import { canNote, gatewayWish, outdatedGateways } from '../records/notes.ts';
import { NOT_STARTED_YET } from '../records/owner-sidecar.ts';
import { type GatewayChild, type GatewayRun, liveChild, logGatewayError, messageOf } from '../run.ts';
import { prepareGatewaySpawn, spawnGatewayCommand, trackGatewayChild } from '../spawn.ts';
import { settlePort } from './port.ts';

const POLL_MS = 100;

/** With a `candidate`, a process was started and has yet to prove itself. */
export type InitiatedStart = GatewayStartResult & { candidate?: GatewayChild };

export interface StartTerms {
  /** Of whoever is changing the profile's engine, and starts its gateway meanwhile. */
  lease?: RuntimeTransitionLease | null;
  /** For a start that nobody has asked for. It ends for whoever wants all gateways at rest, and once this answers true. */
  givesWay?(): boolean;
  /** One of several tries: a vault may ask for its password each time. */
  reusesSecrets?: boolean;
}

export const failedStart = (error: string, more: Partial<GatewayStartResult> = {}): GatewayStartResult => ({
  success: false,
  running: false,
  error,
  ...more,
});

/** The first half of a start: adopts the gateway that runs, or starts a process. Within a turn. */
export async function startGatewayCandidateDetailed(
  run: GatewayRun,
  profile: string,
  terms: StartTerms,
): Promise<InitiatedStart> {
  const early = refusal(run, profile, terms);
  if (early) return early;
  run.availability.ensureInitialized();

  let orgPays: boolean;
  try {
    orgPays = currentOrgRuntimeContext() !== null && managedRelayEnv(profile) !== null;
    if (orgPays) await requireInstalledOrgGatewayCapability(enginePaths.OSTREL_PYTHON, enginePaths.OSTREL_REPO);
  } catch {
    return failedStart(ORG_RUNTIME_POLICY_UNAVAILABLE); // whatever the reason: without proof the organisation doesn't pay
  }

  const adopted = (await isGatewayRunning(run, profile)) && (await adoptRunning(run, profile, orgPays));
  if (adopted) return adopted;

  if (gatewayWish(profile) === 'stopped') return failedStart('gateway-stopped');
  if (!canSpawnGateway()) return failedStart(getGatewaySpawnError() ?? '');
  // Preparing writes into the profile's home, and would bring a deleted profile back.
  if (!profileExists(profile)) return failedStart('profile-not-found');
  if (!canNote()) return failedStart('data-folder-unwritable');
  const code = await whyNoVacancy(run, profile);
  if (code) {
    const running = code === 'port-owner-mismatch';
    return failedStart(`Gateway start ownership preflight failed: ${code}`, { running, code });
  }
  let started: InitiatedStart | undefined;
  try {
    started = await startProcess(run, profile, orgPays, terms);
    return started;
  } finally {
    if (!started?.success) removeCurrentGatewayOwnerSidecar(run, profile, undefined);
  }
}

/** Nothing once the profile is this run's to start a gateway for. */
async function whyNoVacancy(run: GatewayRun, profile: string): Promise<GatewayOwnershipCode | undefined> {
  const taken = await settlePort(run, profile);
  if (taken) return taken;
  const { controllable, code } = await prepareGatewayVacancy(run, profile, { isPortSettled: true });
  if (!controllable) return code;
  return reserveGateway(run, { profile, home: profileHome(profile), port: getProfilePort(profile) });
}

async function startProcess(
  run: GatewayRun,
  profile: string,
  orgPays: boolean,
  terms: StartTerms,
): Promise<InitiatedStart> {
  outdatedGateways.remove(profile); // before its settings are read: what changes from now on counts again
  const mayNot = () =>
    refusal(run, profile, terms) ?? (gatewayWish(profile) === 'stopped' ? failedStart('gateway-stopped') : undefined);
  // A vault may ask its user first. Whoever stops the gateway meanwhile, or leaves the root, doesn't wait for that.
  const prepared = prepareProfileForStart(profile, terms.reusesSecrets);
  while (await Promise.race([prepared.then(() => false), wait(POLL_MS, true)])) {
    const early = mayNot();
    if (early) return early;
  }
  const snapshot = await prepareGatewaySpawn(run, profile, await prepared);
  const late = mayNot();
  if (late) return late;
  const logPath = gatewayLogPath(profile);
  let candidate: GatewayChild;
  try {
    candidate = spawnGatewayCommand(profile, ['gateway'], snapshot, orgPays);
  } catch (failure) {
    const error = `Failed to start the gateway process: ${messageOf(failure)}`;
    logGatewayError(profile, error);
    return failedStart(error, { logPath });
  }
  // This run may end before the gateway answers, and the next one is to know what it was given, and to find it.
  recordGatewayOwnerRuntimeIdentity(run, profile, NOT_STARTED_YET.pid, candidate);
  await trackGatewayChild(run, profile, candidate, snapshot.givenRelayToken);
  return { success: true, running: true, logPath, candidate };
}

/** Whether somebody else is changing the profile's engine. */
export const isHeldByAnother = (profile: string, lease?: RuntimeTransitionLease | null) =>
  isProfileRuntimeTransitioning(profile) && !ownsProfileRuntimeTransition(lease, profile);

/** Whether a start ends for something that matters more. Asked until its gateway answers. */
export const isGivenUp = (run: GatewayRun, { givesWay }: StartTerms): boolean =>
  // It would outlive the root that is being left, with that root's credentials; or hold up the computer's end.
  isRelaunchPending() || run.isShutDown() || (givesWay !== undefined && (run.restWanted > 0 || givesWay()));

/** Asked again after the waits. */
function refusal(run: GatewayRun, profile: string, terms: StartTerms): GatewayStartResult | undefined {
  if (isGivenUp(run, terms) || isBackendUpdateInFlight()) return failedStart(MODEL_ENVIRONMENT_TRANSITIONING);
  if (!isRemoteMode())
    return isHeldByAnother(profile, terms.lease) ? failedStart(MODEL_ENVIRONMENT_TRANSITIONING) : undefined;
  console.warn('[gateway] startGateway() called in remote/SSH mode — refusing local spawn');
  return failedStart(
    'The local gateway can only be started in local mode. Switch to local mode, or start the gateway on the remote Quorvel host.',
  );
}

/** Nothing when the gateway has ended meanwhile. */
async function adoptRunning(run: GatewayRun, profile: string, orgPays: boolean) {
  const child = liveChild(run, profile);
  // A process that this run didn't start can't carry the proof.
  if (orgPays && !child?.orgPolicyProven) return failedStart(ORG_RUNTIME_POLICY_UNAVAILABLE, { running: true });

  const ownership = await inspectGatewayOwnership(run, profile, { allowAdoption: true });
  if (ownership.code === 'not-running' && !liveChild(run, profile)) return undefined;
  if (child ? await candidateMatchesGateway(run, profile, child, ownership) : ownership.controllable) {
    run.appStartedProfiles.add(profile);
    return { success: true, running: true, alreadyRunning: true, code: ownership.code };
  }
  const code = ownership.controllable ? 'ownership-drift' : ownership.code;
  const error = `Gateway ownership conflict: ${code}`;
  logGatewayError(profile, error);
  return failedStart(error, { running: true, code });
}
