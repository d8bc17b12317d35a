/*
 * Chooses how a chat turn reaches the engine: over the private server's socket, over an API
 * server, or by a process of its own. The returned transport first makes sure that a local gateway
 * runs and, for a turn on an organisation's relay, checks the engine's capabilities. Then the
 * turn's model is compared with the default one, and this, the place of the engine and the
 * attachments settle the road. Permission and abort are looked at again after slow steps, as both
 * can change meanwhile.
 */
import { type ModelRouteOverride, modelRouteIdentityMatches } from '../../shared/models/model-route.ts';
import {
  captureOrgRuntimeLease,
  currentOrgRuntimeContext,
  managedRelayEnv,
  ORG_RUNTIME_POLICY_UNAVAILABLE,
  requireOrgRuntimeCapability,
} from '../cloud/index.ts';
import { assertProfileRuntimeStartAllowed, enginePlace, isRemoteMode } from '../engine-state/index.ts';
import {
  chatApiReadyProbe,
  ensureInitialized,
  isGatewayRunning,
  setApiCacheFor,
  startGatewayWithRecovery,
} from '../gateway/index.ts';
import { effectiveModelRoute } from '../model-library/index.ts';
import { httpDefaultModel, sshDefaultModel } from '../remote/index.ts';
import { sendWithLocalRecovery } from './recovery.ts';
import { sendMessageViaApi } from './transports/api-stream.ts';
import { sendMessageViaCli } from './transports/command-line.ts';
import { type PrivateClients, sendMessageViaPrivateServer } from './transports/terminal-stream.ts';
import { type ChatStreamCallbacks, type Transport, type Turn, TurnFailure } from './turn.ts';
import { imagesOf } from './user-content.ts';

const ATTACHMENTS_REQUIRE_DASHBOARD = 'session-model-override-attachments-require-dashboard';

export function createSendMessage(
  getApiCapabilities: (profile: string, fresh: true) => Promise<unknown>,
  privateClients: PrivateClients,
): Transport {
  const sendMessageViaBestApi: Transport = async (turn, callbacks) => {
    // The private server gets the bare text of the message, so attachments and a model of its own
    // would be lost there. A message such as "/approve" or "/DENY all" goes to the API as well,
    // while "/approved" is still plain, because of the word boundary.
    const isPlain =
      turn.attachments.length === 0 && !turn.override && !/^\/(approve|deny)\b/i.test(turn.message.trim());
    // False means that nothing was sent, so the API can take the turn without the engine getting
    // it twice.
    if (isPlain && (await sendMessageViaPrivateServer(privateClients, turn, callbacks))) return;
    await sendMessageViaApi(turn, callbacks);
  };

  return async function sendMessage(turn, callbacks) {
    const { profile, override } = turn;
    if (!isRemoteMode() && !(await isGatewayRunning(profile))) await startGatewayWithRecovery(profile);
    const org = currentOrgRuntimeContext();
    if (!org || !managedRelayEnv(profile, override)) return chooseRoad(sendMessageViaBestApi, turn, callbacks);

    // Taken before the first wait that follows, so that a change of organisation during the
    // request for capabilities or during the turn is noticed.
    const sameOrg = captureOrgRuntimeLease();
    const capabilities = await getApiCapabilities(profile, true);
    if (!sameOrg()) throw new Error(ORG_RUNTIME_POLICY_UNAVAILABLE);
    requireOrgRuntimeCapability(capabilities, true);
    // A failure under the same organisation gets its id, which carryRun passes to the page with
    // the error. After a change the failure is replaced, so that the old organisation's message
    // isn't shown under the new one. Errors of other kinds pass unchanged.
    await chooseRoad(sendMessageViaBestApi, turn, callbacks).catch((failure) => {
      if (!(failure instanceof TurnFailure)) throw failure;
      throw sameOrg() ? Object.assign(failure, { orgId: org.orgId }) : new TurnFailure(ORG_RUNTIME_POLICY_UNAVAILABLE);
    });
  };
}

async function chooseRoad(viaLocalApi: Transport, turn: Turn, callbacks: ChatStreamCallbacks): Promise<void> {
  const { profile, override, attachments, signal } = turn;
  // The gateway's start and the capabilities were waited for, and the user may have stopped the
  // turn by then.
  if (signal.aborted) return;
  ensureInitialized();
  const rerouted = !!override && (await leavesDefaultRoute(profile, override));

  if (isRemoteMode()) {
    // A folder reference names a folder of this machine, which an engine elsewhere can't open.
    if (attachments.some(({ kind }) => kind === 'folder-ref')) throw new Error('remote-mode-folder');
    if (!rerouted) return sendMessageViaApi(turn, callbacks);
    throw new Error(
      attachments.length > 0 ? ATTACHMENTS_REQUIRE_DASHBOARD : 'session-model-override-requires-dashboard',
    );
  }

  assertProfileRuntimeStartAllowed(profile);
  // The gateway has the credentials of the profile's own route only.
  if (rerouted && imagesOf(attachments).length > 0) throw new Error(ATTACHMENTS_REQUIRE_DASHBOARD);
  // A process of its own is started with the pinned route as its arguments, so it doesn't depend
  // on the route that the gateway was set up for.
  if (rerouted) return sendMessageViaCli(turn, callbacks);

  // Proved for each turn: since the last one, somebody else may have taken the port.
  const available = (await chatApiReadyProbe(profile)) || (await startGatewayWithRecovery(profile));
  setApiCacheFor(profile, available);
  // The probe, and a start after it, take time. Without this second look a stopped turn would
  // still be sent, or one whose profile may no longer start.
  if (signal.aborted) return;
  assertProfileRuntimeStartAllowed(profile);
  return available ? sendWithLocalRecovery(viaLocalApi, turn, callbacks) : sendMessageViaCli(turn, callbacks);
}

/** The default is the one that the picker shows: this machine's files say nothing of an engine elsewhere. */
async function leavesDefaultRoute(profile: string, override: ModelRouteOverride): Promise<boolean> {
  const own = effectiveModelRoute(profile, override);
  if (isRemoteMode()) {
    const saved = await (enginePlace() === 'ssh' ? sshDefaultModel : httpDefaultModel).read(profile);
    return !modelRouteIdentityMatches(saved, own);
  }
  const saved = effectiveModelRoute(profile);
  // A conversation's route leaves the relay's address out, while the profile's names it.
  const bothRelayed = managedRelayEnv(profile) && managedRelayEnv(profile, override);
  // When both are relayed, the saved address is put in place of the conversation's. A pinned
  // "large" without an address then equals a default "large" that names the relay, and stays on
  // the gateway; "small" still differs by its model.
  return !modelRouteIdentityMatches(saved, bothRelayed ? { ...own, baseUrl: saved.baseUrl } : own);
}
