import type { engineFilesChannels } from '../../bridge/channels/engine-files.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { ConnectionConfig, PublicConnectionConfig } from '../../shared/connection.ts';
import { deleteProfile } from './active-profile.ts';
import { resolveApiServerKeyWithSource } from './api-server-key.ts';
import { getConfigValue, setConfigValue } from './config-file.ts';
import { readEnv } from './env-file.ts';
import { addMemoryEntry, readMemory, removeMemoryEntry, updateMemoryEntry, writeUserProfile } from './memory.ts';
import { getPlatformEnabled } from './platform-switches.ts';
import { profileHome } from './profile-home.ts';
import { listProfiles } from './profile-list.ts';
import { setProfileAvatar, setProfileColor, writeProfileMeta } from './profile-meta.ts';
import { readSoul, resetSoul, writeSoul } from './soul.ts';

export interface EngineFilesDeps {
  getConnectionConfig(): ConnectionConfig;
  getPublicConnectionConfig(): PublicConnectionConfig;
  isGatewayRunning?(profile: string): boolean;
}

export function createEngineFilesHandlers(deps: EngineFilesDeps): Handlers<typeof engineFilesChannels> {
  /** Over SSH the engine's files lie on another machine, and changing the ones here would only look like success. */
  const here =
    <Args extends unknown[], Result>(answer: (...args: Args) => Result) =>
    (...args: Args): Result => {
      if (deps.getConnectionConfig().mode === 'ssh') throw new Error('not-available');
      return answer(...args);
    };

  return {
    'get-env': here((profile) => ({ ...readEnv(profile) })),
    'get-config': here((key, profile) => getConfigValue(key, profile)),
    'set-config': here((key, value, profile) => {
      setConfigValue(key, value, profile);
      return true;
    }),
    'get-quorvel-home': here((profile) => {
      if (deps.getConnectionConfig().mode === 'remote') throw new Error('not-available');
      return profileHome(profile);
    }),
    'get-api-server-key-status': here((profile) => {
      const found = resolveApiServerKeyWithSource(profile);
      return { hasKey: found !== undefined, source: found?.source ?? null };
    }),
    // Secrets are read from their files each time, so there is nothing to forget.
    'invalidate-secrets-cache': () => {},
    'get-connection-config': () => deps.getPublicConnectionConfig(),
    'get-platform-enabled': here((profile) => getPlatformEnabled(profile)),

    'list-profiles': here(() => listProfiles(deps.isGatewayRunning)),
    'delete-profile': here((name) => deleteProfile(name)),
    'set-profile-color': (name, color) => setProfileColor(name, color),
    'set-profile-avatar': (name, dataUrl) => setProfileAvatar(name, dataUrl),
    'remove-profile-avatar': (name) => writeProfileMeta(name, { avatar: undefined }),

    'read-memory': here((profile) => readMemory(profile)),
    'add-memory-entry': here((content, profile) => addMemoryEntry(content, profile)),
    'update-memory-entry': here((index, content, profile) => updateMemoryEntry(index, content, profile)),
    'remove-memory-entry': here((index, profile) => removeMemoryEntry(index, profile)),
    'write-user-profile': here((content, profile) => {
      try {
        writeUserProfile(content, profile);
        return { success: true };
      } catch (error) {
        return { success: false, error: error instanceof Error ? error.message : String(error) };
      }
    }),
    'read-soul': here((profile) => readSoul(profile)),
    'write-soul': here((text, profile) => writeSoul(text, profile)),
    'reset-soul': here((profile) => resetSoul(profile)),
  };
}
