import type { engineFilesChannels } from '../../bridge/channels/engine-files.ts';
import type { installChannels } from '../../bridge/channels/install.ts';
import type { Handlers } from '../../bridge/index.ts';
import { existingProfile, profileOrActive } from '../profile-paths/index.ts';
import { addMemoryEntry, readMemory, removeMemoryEntry, updateMemoryEntry, writeUserProfile } from './memory.ts';
import { discoverMemoryProviders } from './memory-providers.ts';

const handlers = {
  'read-memory': (profile) => readMemory(profileOrActive(profile)),
  'add-memory-entry': (content, profile) => addMemoryEntry(content, existingProfile(profile)),
  'update-memory-entry': (index, content, profile, read) =>
    updateMemoryEntry(index, content, existingProfile(profile), read),
  'remove-memory-entry': (index, profile, read) => removeMemoryEntry(index, existingProfile(profile), read),
  'write-user-profile': (content, profile, read) => {
    try {
      writeUserProfile(content, existingProfile(profile), read);
      return { success: true };
    } catch (error) {
      return { success: false, error: error instanceof Error ? error.message : String(error) };
    }
  },
  'discover-memory-providers': (profile) => discoverMemoryProviders(profile),
} satisfies Handlers<typeof engineFilesChannels & typeof installChannels>;

/** A call without a profile is about the active one. An engine behind an address shows no files: those here answer. */
export const memoryHandlers = { local: handlers, http: handlers };
