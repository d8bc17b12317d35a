import { later } from '../channel.ts';

export const remoteChannels = {
  'test-ssh-connection': later(),
  'read-media-file': later(),
  'media-file-exists': later(),
};
