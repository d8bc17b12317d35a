import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { API_SERVER } from '../../shared/messaging/catalog.ts';
import {
  type MessagingPlatform,
  type MessagingPlatformList,
  type MessagingPlatformUpdate,
  putOutBy,
} from '../../shared/messaging/records.ts';
import {
  editConfig,
  editPlatformSwitch,
  getPlatformEnabled,
  getPlatformToolsets,
  readEnv,
  setEnvValues,
  setMessagingPlatformToolsetEnabled,
} from '../engine-files/index.ts';
import { isGatewayRenewalWaiting, renewGatewayWhenIdle } from '../engine-renewal/index.ts';
import {
  getProfilePort,
  isGatewayAtWork,
  isGatewayRunning,
  isGatewayStartPending,
  isGatewayStopped,
  outdatedGateways,
  stopGatewayAndWait,
  wantGateway,
  whyGatewayIsDown,
} from '../gateway/index.ts';
import { assertProfileExists, profileHome } from '../profile-paths/index.ts';
import { parseJson } from '../shared-files/index.ts';
import { buildMessagingPlatforms, platformStatesIn } from './platform-list.ts';
import { applyMessagingPlatformUpdate } from './update.ts';

export async function listLocalPlatforms(profile = 'default'): Promise<MessagingPlatformList> {
  const serves = !isGatewayStartPending(profile) && (await isGatewayRunning(profile));
  const running = serves || !(await isGatewayStopped(profile));
  // The file outlives the gateway, and a missing one means that nothing is known yet.
  const written = serves
    ? await readFile(join(profileHome(profile), 'gateway_state.json'), 'utf8').catch(() => '')
    : '';
  const states = platformStatesIn(parseJson(written));
  const list = buildMessagingPlatforms(
    readEnv(profile),
    getPlatformEnabled(profile),
    running,
    getPlatformToolsets(profile),
    states,
  );
  if (!running) return { ...list, gatewayFailure: whyGatewayIsDown(profile) };
  const isSavedForLater = outdatedGateways.has(profile) && isGatewayRenewalWaiting(profile);
  return {
    ...list,
    gatewayPort: getProfilePort(profile),
    ...(!serves && { isGatewayStarting: true }),
    ...(isSavedForLater && { isSavedForLater }),
  };
}

export async function updateLocalPlatform(
  id: string,
  update: MessagingPlatformUpdate,
  profile = 'default',
  endsWork = false,
): Promise<void> {
  assertProfileExists(profile);
  // On any other port the gateway would never be proved to be ours, and so never start again.
  const port = update.env?.API_SERVER_PORT;
  if (port && port !== String(getProfilePort(profile))) throw new Error('api-port-fixed');
  const before = platformWith(id, profile);
  const locksOut = isOn(before) && (!isOn(platformWith(id, profile, update)) || putOutBy(update, before).length > 0);
  if (locksOut && !endsWork && !isGatewayStartPending(profile) && (await isGatewayAtWork(profile)))
    throw new Error('gateway-at-work');
  await applyMessagingPlatformUpdate(id, update, {
    setVariables: (values) => setEnvValues(values, profile),
    setEnabled: (platform, on) =>
      editConfig(profile, (config) => editPlatformSwitch(config, platform, on), { create: true }),
    setToolset(platform, toolset, enabled) {
      if (!setMessagingPlatformToolsetEnabled(platform, toolset, enabled, profile))
        throw new Error('toolset-not-saved');
    },
  });
  // Whoever was put out could keep it from ever being idle. Its keeper starts it again.
  let hasEnded = true;
  if (locksOut && (isGatewayStartPending(profile) || (await isGatewayRunning(profile)))) {
    outdatedGateways.add(profile);
    hasEnded = await stopGatewayAndWait(profile);
  }
  void renewGatewayWhenIdle(profile);
  // Whoever switches one on, or completes its set-up, expects it to answer.
  if (!isOn(before) && isOn(platformWith(id, profile))) wantGateway(profile);
  if (!hasEnded) throw new Error('gateway-goes-on'); // another Quorvel's, perhaps
}

/** As it is, or as an update leaves one that is on: setting up another one can switch it on. */
function platformWith(id: string, profile: string, { env, enabled }: MessagingPlatformUpdate = {}) {
  const switches = getPlatformEnabled(profile);
  const { platforms } = buildMessagingPlatforms(
    { ...readEnv(profile), ...env },
    { ...switches, [id]: enabled ?? switches[id] ?? false },
    false,
  );
  return platforms.find((it) => it.id === id);
}

const isOn = (platform?: MessagingPlatform): platform is MessagingPlatform =>
  platform !== undefined && platform.id !== API_SERVER && platform.configured && platform.enabled;
