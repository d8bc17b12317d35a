/*
 * Lists and changes the messaging platforms of a profile on the SSH host. Both functions resolve
 * the profile's home there first, because all reads and writes are made relative to it. Listing
 * gathers the files and leaves the shaping to `buildMessagingPlatforms`; updating only supplies
 * writers, while `applyMessagingPlatformUpdate` checks the update and sets the order.
 */
import type { MessagingPlatformList, MessagingPlatformUpdate } from '../../shared/messaging/records.ts';
import {
  editMessagingToolset,
  editPlatformSwitch,
  platformSwitchesOf,
  platformToolsetsOf,
} from '../engine-files/index.ts';
import {
  sshEditConfig,
  sshHost,
  sshProfileHome,
  sshReadConfig,
  sshReadEnv,
  sshReadFile,
  sshSetEnvValues,
} from '../remote/index.ts';
import { parseJson } from '../shared-files/index.ts';
import { buildMessagingPlatforms, platformStatesIn } from './platform-list.ts';
import { applyMessagingPlatformUpdate } from './update.ts';

/** From the host's files, all of the same profile. */
export async function listSshPlatforms(profile?: string): Promise<MessagingPlatformList> {
  const { line, gateways } = sshHost();
  const home = await sshProfileHome(line, profile);
  // The reads don't depend on each other and run together. Only the state file may fail quietly; a
  // failure of another one rejects the whole list.
  const [env, config, running, written] = await Promise.all([
    sshReadEnv(line, home),
    sshReadConfig(line, home),
    gateways.runs(profile),
    sshReadFile(line, `${home}/gateway_state.json`).catch(() => ''), // then nothing is known of the connections
  ]);
  const enabled = platformSwitchesOf(env, (key) => config.get([key, 'enabled']));
  const states = platformStatesIn(running ? parseJson(written ?? '') : undefined); // the file outlives the gateway
  return buildMessagingPlatforms(env, enabled, running, platformToolsetsOf(config.get(['platform_toolsets'])), states);
}

/** The host's gateway isn't restarted: it may be at work for somebody else. */
export async function updateSshPlatform(id: string, update: MessagingPlatformUpdate, profile?: string): Promise<void> {
  const { line } = sshHost();
  const home = await sshProfileHome(line, profile);
  // The writers are awaited one after another, so two edits of the same config from one update
  // don't overlap.
  await applyMessagingPlatformUpdate(id, update, {
    setVariables: (values) => sshSetEnvValues(line, home, values),
    setEnabled: (platform, on) => sshEditConfig(line, home, (config) => editPlatformSwitch(config, platform, on)),
    setToolset: (platform, toolset, on) =>
      sshEditConfig(line, home, (config) => editMessagingToolset(config, platform, toolset, on)),
  });
}
