import type { MessagingPlatformList, MessagingPlatformUpdate } from '../../shared/messaging/records.ts';
import {
  editMessagingToolset,
  editPlatformSwitch,
  platformSwitchesOf,
  platformToolsetsOf,
} from '../engine-files/index.ts';
import { sshEditConfig, sshHost, sshProfileHome, sshReadConfig, sshReadEnv, sshSetEnvValues } from '../remote/index.ts';
import { buildMessagingPlatforms } from './platform-list.ts';
import { applyMessagingPlatformUpdate } from './update.ts';

/** From the host's files, all of the same profile; without the gateway's live states. */
export async function listSshPlatforms(profile?: string): Promise<MessagingPlatformList> {
  const { line, gateways } = sshHost();
  const home = await sshProfileHome(line, profile);
  const [env, config, running] = await Promise.all([
    sshReadEnv(line, home),
    sshReadConfig(line, home),
    gateways.runs(profile),
  ]);
  const enabled = platformSwitchesOf(env, (key) => config.get([key, 'enabled']));
  return buildMessagingPlatforms(env, enabled, running, platformToolsetsOf(config.get(['platform_toolsets'])));
}

/** The host's gateway isn't restarted: it may be at work for somebody else. */
export async function updateSshPlatform(id: string, update: MessagingPlatformUpdate, profile?: string): Promise<void> {
  const { line } = sshHost();
  const home = await sshProfileHome(line, profile);
  await applyMessagingPlatformUpdate(id, update, {
    setVariables: (values) => sshSetEnvValues(line, home, values),
    setEnabled: (platform, on) => sshEditConfig(line, home, (config) => editPlatformSwitch(config, platform, on)),
    setToolset: (platform, toolset, on) =>
      sshEditConfig(line, home, (config) => editMessagingToolset(config, platform, toolset, on)),
  });
}
