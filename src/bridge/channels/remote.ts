import { call, later } from '../channel.ts';

export const remoteChannels = {
  'test-ssh-connection': later(),
  /** The file as a data URL. */
  'read-media-file': call<[path: string], string | null>(),
  'media-file-exists': call<[path: string], boolean>(),
};
