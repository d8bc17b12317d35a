import type { DirectoryEntry } from '../../shared/project-files.ts';
import { call } from '../channel.ts';

/** The files of a chat's folder. Paths are those of the engine's machine; null and false say that it can't be done. */
export const projectFileChannels = {
  'read-directory': call<[folder: string], DirectoryEntry[] | null>(),
  'can-read-directory': call<[folder: string], boolean>(),
  'read-file': call<[path: string, maxBytes?: number], { content: string; truncated: boolean } | null>(),
  /** The image as a data URL. */
  'read-image-file': call<[path: string], string | null>(),
  /** What could run is shown in its folder instead; `opens-in-editor` tells so beforehand. */
  'open-file-in-editor': call<[path: string], boolean>(),
  'opens-in-editor': call<[path: string], boolean>(),
  'show-file-in-folder': call<[path: string], boolean>(),
  'open-terminal': call<[folder: string], boolean>(),
  /** Takes the place of the window's earlier watch. */
  'watch-directory': call<[folder: string, expanded?: string[]], boolean>(),
  'unwatch-directory': call(),
};
