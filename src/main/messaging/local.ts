import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { getMessagingPlatformDefinition } from '../../shared/messaging/catalog.ts';
import type { MessagingPlatformList, MessagingPlatformUpdate } from '../../shared/messaging/records.ts';
import {
  assertProfileExists,
  editConfig,
  getPlatformEnabled,
  getPlatformToolsets,
  parseJson,
  profileHome,
  readEnv,
  setEnvValues,
  setMessagingPlatformToolsetEnabled,
  setPlatformEnabled,
} from '../engine-files/index.ts';
import { isGatewayRunning, restartGateway } from '../gateway/index.ts';
import { buildMessagingPlatforms, platformStatesIn } from './platform-list.ts';
import { applyMessagingPlatformUpdate } from './update.ts';

export async function listLocalPlatforms(profile = 'default'): Promise<MessagingPlatformList> {
  const running = await isGatewayRunning(profile);
  // The file outlives the gateway, and a missing one means that nothing is known yet.
  const written = running
    ? await readFile(join(profileHome(profile), 'gateway_state.json'), 'utf8').catch(() => '')
    : '';
  const states = platformStatesIn(parseJson(written));
  return buildMessagingPlatforms(
    readEnv(profile),
    getPlatformEnabled(profile),
    running,
    getPlatformToolsets(profile),
    states,
  );
}

export async function updateLocalPlatform(
  id: string,
  update: MessagingPlatformUpdate,
  profile = 'default',
): Promise<void> {
  assertProfileExists(profile);
  await applyMessagingPlatformUpdate(id, update, {
    setVariables: (values) => setEnvValues(values, profile),
    setEnabled(platform, enabled) {
      // Without a credential there is nothing but the switch itself to say that it is on.
      if (enabled && !getMessagingPlatformDefinition(platform)?.credential) {
        editConfig(profile, (config) => config.set([platform, 'enabled'], true), { create: true });
      } else setPlatformEnabled(platform, enabled, profile);
    },
    setToolset(platform, toolset, enabled) {
      if (!setMessagingPlatformToolsetEnabled(platform, toolset, enabled, profile))
        throw new Error('toolset-not-saved');
    },
  });
  if (!(await isGatewayRunning(profile))) return;
  restartGateway(profile).catch((error) => console.error('[messaging] gateway restart failed:', error));
}
