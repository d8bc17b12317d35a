import type { engineFilesChannels } from '../../../../bridge/channels/engine-files.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import {
  desktopToolsetsOf,
  editDesktopToolset,
  editScalar,
  platformToolsetsOf,
  reasoningOverrideForModel,
  reasoningOverridesOf,
  validatePlatformToolsetKey,
} from '../../../engine-files/index.ts';
import { userLocale } from '../../failure.ts';
import { farProfile } from './far-profile.ts';

const configOf = async (profile?: string) => (await farProfile(profile)).config();

/** A profile's `config.yaml` on the host. */
export const sshSettingsHandlers = {
  'get-quorvel-home': async (profile) => (await farProfile(profile)).home,
  'get-config': async (key, profile) => (await configOf(profile)).getText(key) ?? null,
  async 'set-config'(key, value, profile) {
    const far = await farProfile(profile);
    await far.editConfig((config) => editScalar(config, key, value, `${far.home}/config.yaml`));
    return true;
  },
  async 'get-reasoning-override'({ model, profile }) {
    const overrides = reasoningOverridesOf((await configOf(profile)).get('agent.reasoning_overrides'));
    return reasoningOverrideForModel(overrides, model ?? '')?.level ?? null;
  },
  'get-toolsets': async (profile) =>
    desktopToolsetsOf(platformToolsetsOf((await configOf(profile)).get('platform_toolsets')), userLocale()),
  async 'set-toolset-enabled'(toolset, enabled, profile) {
    if (!validatePlatformToolsetKey(toolset)) return false;
    await (await farProfile(profile)).editConfig((config) => editDesktopToolset(config, toolset, enabled));
    return true;
  },
} satisfies Handlers<typeof engineFilesChannels>;
