import type { engineFilesChannels } from '../../bridge/channels/engine-files.ts';
import type { Handlers, Served } from '../../bridge/index.ts';
import type { PublicConnectionConfig } from '../../shared/engine/connection.ts';
import { existingProfile, profileHome, profileOrActive } from '../profile-paths/index.ts';
import { resolveApiServerKeyWithSource } from './keys/api-server-key.ts';
import { invalidateSecretsCache } from './keys/command-secrets.ts';
import { setProfileAvatar, setProfileColor, writeProfileMeta } from './profiles/profile-meta.ts';
import { readSoul, resetSoul, writeSoul } from './profiles/soul.ts';
import { getConfigValue, setConfigValue } from './settings/config-file.ts';
import { readEnv } from './settings/env-file.ts';
import { getPlatformEnabled } from './settings/platform-switches.ts';
import {
  getChineseReasoningEnabled,
  setChineseReasoningEnabled,
  syncChineseReasoningPrompt,
} from './settings/reasoning-language.ts';
import { getToolsets, setToolsetEnabled } from './settings/toolsets.ts';

export interface EngineFilesDeps {
  getPublicConnectionConfig(): PublicConnectionConfig;
  getAppLocale(): string;
  /** The account or the engine's program is being changed: no file is touched that needn't be. */
  engineIsChanging(): boolean;
  /** The profile's way to the network was written, which its processes read only when they start. */
  networkChanged(profile: string): Promise<unknown>;
}

/** Answers the page's channels for the engine's files. A call without a profile is about the active one. */
export function createEngineFilesHandlers(deps: EngineFilesDeps): Served<typeof engineFilesChannels> {
  const named = profileOrActive;

  const files: Handlers<typeof engineFilesChannels> = {
    'get-env': (profile) => ({ ...readEnv(named(profile)) }),
    'get-config': (key, profile) => getConfigValue(key, named(profile)),
    'set-config': async (key, value, profile) => {
      const name = existingProfile(profile);
      const before = getConfigValue(key, name);
      setConfigValue(key, value, name, { create: true });
      const now = getConfigValue(key, name);
      if (now !== before && key.startsWith('network.')) await deps.networkChanged(name);
      return now === String(value);
    },
    'get-api-server-key-status': (profile) => {
      const found = resolveApiServerKeyWithSource(named(profile));
      return { hasKey: found !== undefined, source: found?.source ?? null };
    },
    'get-platform-enabled': (profile) => getPlatformEnabled(named(profile)),
    'read-soul': (profile) => readSoul(named(profile)),
    'write-soul': (text, profile, read) => writeSoul(text, existingProfile(profile), read),
    'reset-soul': (profile, read) => resetSoul(existingProfile(profile), read),
    'get-toolsets': (profile) => getToolsets(deps.getAppLocale(), named(profile)),
    'set-toolset-enabled': (toolset, enabled, profile) => setToolsetEnabled(toolset, enabled, named(profile)),
  };

  return {
    local: { ...files, 'get-quorvel-home': (profile) => profileHome(named(profile)) },
    // An engine behind an address shows no files: profiles and their settings stay those of this machine.
    http: {
      ...files,
      // The far server's own files are out of sight; a server that has a key is only reached with it.
      'get-api-server-key-status': () => ({ hasKey: deps.getPublicConnectionConfig().hasApiKey, source: null }),
    },
    everywhere: {
      'get-chinese-reasoning-enabled': getChineseReasoningEnabled,
      'set-chinese-reasoning-enabled': setChineseReasoningEnabled,
      'prepare-local-chinese-reasoning': (profile) => {
        if (!deps.engineIsChanging()) syncChineseReasoningPrompt(named(profile));
      },
      'invalidate-secrets-cache': invalidateSecretsCache,
      'get-connection-config': () => deps.getPublicConnectionConfig(),
      'set-profile-color': (name, color) => setProfileColor(name, color),
      'set-profile-avatar': (name, dataUrl) => setProfileAvatar(name, dataUrl),
      'remove-profile-avatar': (name) => writeProfileMeta(name, { avatar: undefined }),
    },
  };
}
