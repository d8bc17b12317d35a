import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { cloudEnvironment } from './server.ts';

/** Words for the application's Node, and its environment: its process then plays the maker's host too. */
export function withCloud(folder: string) {
  return {
    words: ['--import', pathToFileURL(join(import.meta.dirname, 'within-application.ts')).href],
    env: { ...cloudEnvironment(folder), QUORVEL_CLOUD_FOLDER: folder },
  };
}
