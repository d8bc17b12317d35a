import type { engineFilesChannels } from '../../bridge/channels/engine-files.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { ConfigHealthReport } from '../../shared/config-health.ts';
import type { ConnectionConfig, PublicConnectionConfig } from '../../shared/connection.ts';
import { deleteProfile, setActiveProfile } from './active-profile.ts';
import { resolveApiServerKeyWithSource } from './api-server-key.ts';
import { getConfigValue, setConfigValue } from './config-file.ts';
import { readEnv } from './env-file.ts';
import { addMemoryEntry, readMemory, removeMemoryEntry, updateMemoryEntry, writeUserProfile } from './memory.ts';
import { getPlatformEnabled } from './platform-switches.ts';
import { profileHome, resolveGatewayProfile } from './profile-home.ts';
import { listProfiles } from './profile-list.ts';
import { setProfileAvatar, setProfileColor, writeProfileMeta } from './profile-meta.ts';
import { readSoul, resetSoul, writeSoul } from './soul.ts';

export interface EngineFilesDeps {
  getConnectionConfig(): ConnectionConfig;
  getPublicConnectionConfig(): PublicConnectionConfig;
  isGatewayRunning?(profile: string): boolean;
  /** Ends the application's own use of a profile's files, because the profile is about to be deleted. */
  letGoOfProfile?(profile: string): unknown;
}

/** Answers the page's channels for the engine's files. A call without a profile is about the active one. */
export function createEngineFilesHandlers(deps: EngineFilesDeps): Handlers<typeof engineFilesChannels> {
  /** Over SSH the engine's files lie on another machine, and changing the ones here would only look like success. */
  const here =
    <Args extends unknown[], Result>(answer: (...args: Args) => Result) =>
    (...args: Args): Result => {
      if (deps.getConnectionConfig().mode === 'ssh') throw new Error('not-available');
      return answer(...args);
    };
  const named = resolveGatewayProfile;

  return {
    'get-env': here((profile) => ({ ...readEnv(named(profile)) })),
    'get-config': here((key, profile) => getConfigValue(key, named(profile))),
    'set-config': here((key, value, profile) => {
      setConfigValue(key, value, named(profile));
      return true;
    }),
    'get-quorvel-home': here((profile) => {
      if (deps.getConnectionConfig().mode === 'remote') throw new Error('not-available');
      return profileHome(named(profile));
    }),
    'get-api-server-key-status': here((profile) => {
      const found = resolveApiServerKeyWithSource(named(profile));
      return { hasKey: found !== undefined, source: found?.source ?? null };
    }),
    // Secrets are read from their files each time, so there is nothing to forget.
    'invalidate-secrets-cache': () => {},
    // Nothing is checked yet; a profile without a report would count as a fault of its own.
    'get-config-health': (profile) => emptyHealthReport(named(profile)),
    'rerun-config-health': (profile) => emptyHealthReport(named(profile)),
    'get-connection-config': () => deps.getPublicConnectionConfig(),
    'get-platform-enabled': here((profile) => getPlatformEnabled(named(profile))),

    'list-profiles': here(() => listProfiles(deps.isGatewayRunning)),
    'set-active-profile': here((name) => setActiveProfile(name)),
    'delete-profile': here((name) => deleteProfile(name, deps.letGoOfProfile)),
    'set-profile-color': (name, color) => setProfileColor(name, color),
    'set-profile-avatar': (name, dataUrl) => setProfileAvatar(name, dataUrl),
    'remove-profile-avatar': (name) => writeProfileMeta(name, { avatar: undefined }),

    'read-memory': here((profile) => readMemory(named(profile))),
    'add-memory-entry': here((content, profile) => addMemoryEntry(content, named(profile))),
    'update-memory-entry': here((index, content, profile) => updateMemoryEntry(index, content, named(profile))),
    'remove-memory-entry': here((index, profile) => removeMemoryEntry(index, named(profile))),
    'write-user-profile': here((content, profile) => {
      try {
        writeUserProfile(content, named(profile));
        return { success: true };
      } catch (error) {
        return { success: false, error: error instanceof Error ? error.message : String(error) };
      }
    }),
    'read-soul': here((profile) => readSoul(named(profile))),
    'write-soul': here((text, profile) => writeSoul(text, named(profile))),
    'reset-soul': here((profile) => resetSoul(named(profile))),
  };
}

function emptyHealthReport(profile: string): ConfigHealthReport {
  return { ranAt: Date.now(), profile, issues: [], summary: { errors: 0, warnings: 0, infos: 0 } };
}
