/*
 * Answers a window's requests to list, read, open and watch the files of a project. The
 * `everywhere` answers touch no file and say null or false, while the `local` ones do the work on
 * this disk. Both share one map of watches keyed by window, so a new watch, an unwatch or the end
 * of the window closes the one before.
 */
import type { projectFileChannels } from '../../bridge/channels/project-files.ts';
import type { Served } from '../../bridge/index.ts';
import type { Caller, System } from '../../platform/types.ts';
import { textsOf } from '../../shared/record.ts';
import { opensAsDocument, openWithoutRunning } from '../media/index.ts';
import { canReadDirectory, readDirectory } from './read-directory.ts';
import { readImageFile, readTextFile } from './read-files.ts';
import { openTerminal } from './terminal.ts';
import { watchProjectDirectories } from './watch.ts';

export function createProjectFileHandlers(
  system: Pick<System, 'openFile' | 'reveal'>,
): Served<typeof projectFileChannels> {
  /** The end of each window's one watch. */
  const directoryWatchers = new Map<number, () => void>();
  // A window without a watch has no entry, and the call does nothing. The entry is removed by the
  // `close` that it holds.
  const unwatch = ({ window }: Caller) => directoryWatchers.get(window.id)?.();

  // The old watch ends before the new one is tried. After false, for an empty folder or a root
  // that can't be watched, the window therefore has no watch at all.
  function watch(caller: Caller, folder: string, expanded: string[] = []): boolean {
    unwatch(caller);
    const watching =
      folder && watchProjectDirectories(folder, textsOf(expanded), () => caller.send('worktree-directory-changed'));
    if (!watching) return false;
    const { window } = caller;
    // Takes the window's listeners off together with the file watchers. Without that, each change
    // of folder would leave three more listeners on a window that lives on.
    const close = () => {
      watching.close();
      for (const off of offs) off();
      directoryWatchers.delete(window.id);
    };
    const offs = (['closed', 'left', 'crashed'] as const).map((end) => window.on(end, close));
    directoryWatchers.set(window.id, close);
    return true;
  }

  return {
    // A far engine's path means another file on this disk.
    everywhere: {
      'read-directory': () => null,
      'read-file': () => null,
      'read-image-file': () => null,
      'open-file-in-editor': () => false,
      'opens-in-editor': () => false,
      'show-file-in-folder': () => false,
      'open-terminal': () => false,
      'unwatch-directory': { fromPage: unwatch },
      'watch-directory': {
        fromPage(caller) {
          unwatch(caller);
          return false;
        },
      },
    },
    local: {
      'read-directory': readDirectory,
      'can-read-directory': canReadDirectory,
      'read-file': readTextFile,
      'read-image-file': readImageFile,
      'open-file-in-editor': async (path) => (await openWithoutRunning(system, path)) === '',
      'opens-in-editor': opensAsDocument,
      // True means that a path was given and showing it didn't throw; an empty path asks the
      // system for nothing.
      async 'show-file-in-folder'(path) {
        if (path) await system.reveal(path);
        return Boolean(path);
      },
      'open-terminal': openTerminal,
      'watch-directory': { fromPage: watch },
    },
  };
}
