import type { engineFilesChannels } from '../../bridge/channels/engine-files.ts';
import type { Handlers, Served } from '../../bridge/index.ts';
import type { ConfigHealthReport } from '../../shared/engine/config-health.ts';
import type { PublicConnectionConfig } from '../../shared/engine/connection.ts';
import { resolveApiServerKeyWithSource } from './keys/api-server-key.ts';
import { invalidateSecretsCache } from './keys/command-secrets.ts';
import { profileHome, resolveGatewayProfile } from './paths/profile-home.ts';
import { deleteProfile, setActiveProfile } from './profiles/active-profile.ts';
import {
  addMemoryEntry,
  readMemory,
  removeMemoryEntry,
  updateMemoryEntry,
  writeUserProfile,
} from './profiles/memory.ts';
import { listProfiles } from './profiles/profile-list.ts';
import { setProfileAvatar, setProfileColor, writeProfileMeta } from './profiles/profile-meta.ts';
import { readSoul, resetSoul, writeSoul } from './profiles/soul.ts';
import { getConfigValue, setConfigValue } from './settings/config-file.ts';
import { readEnv } from './settings/env-file.ts';
import { getPlatformEnabled } from './settings/platform-switches.ts';

export interface EngineFilesDeps {
  getPublicConnectionConfig(): PublicConnectionConfig;
  isGatewayRunning?(profile: string): boolean | Promise<boolean>;
  /** Ends the application's own use of a profile's files, because the profile is about to be deleted. */
  letGoOfProfile?(profile: string): unknown;
}

/** Answers the page's channels for the engine's files. A call without a profile is about the active one. */
export function createEngineFilesHandlers(deps: EngineFilesDeps): Served<typeof engineFilesChannels> {
  const named = resolveGatewayProfile;

  const files: Handlers<typeof engineFilesChannels> = {
    'get-env': (profile) => ({ ...readEnv(named(profile)) }),
    'get-config': (key, profile) => getConfigValue(key, named(profile)),
    'set-config': (key, value, profile) => {
      setConfigValue(key, value, named(profile));
      return true;
    },
    'get-api-server-key-status': (profile) => {
      const found = resolveApiServerKeyWithSource(named(profile));
      return { hasKey: found !== undefined, source: found?.source ?? null };
    },
    'get-platform-enabled': (profile) => getPlatformEnabled(named(profile)),
    'list-profiles': () => listProfiles(deps.isGatewayRunning),
    'set-active-profile': (name) => setActiveProfile(name),
    'delete-profile': (name) => deleteProfile(name, deps.letGoOfProfile),
    'read-memory': (profile) => readMemory(named(profile)),
    'add-memory-entry': (content, profile) => addMemoryEntry(content, named(profile)),
    'update-memory-entry': (index, content, profile) => updateMemoryEntry(index, content, named(profile)),
    'remove-memory-entry': (index, profile) => removeMemoryEntry(index, named(profile)),
    'write-user-profile': (content, profile) => {
      try {
        writeUserProfile(content, named(profile));
        return { success: true };
      } catch (error) {
        return { success: false, error: error instanceof Error ? error.message : String(error) };
      }
    },
    'read-soul': (profile) => readSoul(named(profile)),
    'write-soul': (text, profile) => writeSoul(text, named(profile)),
    'reset-soul': (profile) => resetSoul(named(profile)),
  };

  return {
    local: { ...files, 'get-quorvel-home': (profile) => profileHome(named(profile)) },
    // An engine behind an address shows no files: profiles and their settings stay those of this machine.
    http: files,
    everywhere: {
      'invalidate-secrets-cache': invalidateSecretsCache,
      // Nothing is checked yet; a profile without a report would count as a fault of its own.
      'get-config-health': (profile) => emptyHealthReport(named(profile)),
      'rerun-config-health': (profile) => emptyHealthReport(named(profile)),
      'get-connection-config': () => deps.getPublicConnectionConfig(),
      'set-profile-color': (name, color) => setProfileColor(name, color),
      'set-profile-avatar': (name, dataUrl) => setProfileAvatar(name, dataUrl),
      'remove-profile-avatar': (name) => writeProfileMeta(name, { avatar: undefined }),
    },
  };
}

function emptyHealthReport(profile: string): ConfigHealthReport {
  return { ranAt: Date.now(), profile, issues: [], summary: { errors: 0, warnings: 0, infos: 0 } };
}
