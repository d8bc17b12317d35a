/*
 * Declares an SSH connection test and two requests for media files, with null and false among
 * their answers.
 */
import { call } from '../channel.ts';

export const remoteChannels = {
  'test-ssh-connection': call<
    [host: string, port: number, username: string, keyPath: string, remotePort: number],
    boolean
  >(),
  /** The file as a data URL. */
  'read-media-file': call<[path: string], string | null>(),
  'media-file-exists': call<[path: string], boolean>(),
};
