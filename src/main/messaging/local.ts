import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { API_SERVER } from '../../shared/messaging/catalog.ts';
import type { MessagingPlatformList, MessagingPlatformUpdate } from '../../shared/messaging/records.ts';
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
  isGatewayRunning,
  isGatewayStartPending,
  isGatewayStopped,
  outdatedGateways,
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
  return { ...list, gatewayPort: getProfilePort(profile), ...(isSavedForLater && { isSavedForLater }) };
}

export async function updateLocalPlatform(
  id: string,
  update: MessagingPlatformUpdate,
  profile = 'default',
): Promise<void> {
  assertProfileExists(profile);
  // On any other port the gateway would never be proved to be ours, and so never start again.
  const port = update.env?.API_SERVER_PORT;
  if (port && port !== String(getProfilePort(profile))) throw new Error('api-port-fixed');
  const wasOn = isSwitchedOn(id, profile);
  await applyMessagingPlatformUpdate(id, update, {
    setVariables: (values) => setEnvValues(values, profile),
    setEnabled: (platform, on) =>
      editConfig(profile, (config) => editPlatformSwitch(config, platform, on), { create: true }),
    setToolset(platform, toolset, enabled) {
      if (!setMessagingPlatformToolsetEnabled(platform, toolset, enabled, profile))
        throw new Error('toolset-not-saved');
    },
  });
  void renewGatewayWhenIdle(profile);
  if (!wasOn && isSwitchedOn(id, profile)) wantGateway(profile);
}

/** Whoever switches one on, or completes its set-up, expects it to answer. */
function isSwitchedOn(id: string, profile: string): boolean {
  const { platforms } = buildMessagingPlatforms(readEnv(profile), getPlatformEnabled(profile), false);
  return id !== API_SERVER && platforms.some((it) => it.id === id && it.configured && it.enabled);
}
