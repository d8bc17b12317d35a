/*
 * Joins the reading, opening and saving of media into handlers for the page and a context menu. A
 * source is first resolved: what this machine lacks is fetched from the engine's machine as a data
 * URL, if there is another one. Saving and opening then work on that result. Failures of opening,
 * and those met after a choice in the menu, reach the page as a `media-failed` event, while the
 * save handler rejects to its caller.
 */
import type { SendEvent } from '../../bridge/index.ts';
import type { AppWindow, Caller, Platform } from '../../platform/types.ts';
import { mediaPlace } from '../../shared/media.ts';
import { openWithoutRunning } from './open.ts';
import { findMediaFile, mediaFileExists, readMediaAsDataUrl } from './read.ts';
import { saveMedia } from './save.ts';
import { createTemporaryMedia } from './temporary.ts';

interface MediaDeps {
  platform: Pick<Platform, 'dialogs' | 'menus' | 'system'>;
  send: SendEvent;
  rootUnavailable(): boolean;
  openExternalUrl(address: string): void;
  /** A file of the machine on which the engine runs, when that is another one; as a data URL. */
  readFar?(path: string): Promise<string | null>;
}

export function createMedia(deps: MediaDeps) {
  // Without `readFar` the answer is null throughout, so just the files of this machine count.
  const { platform, send, rootUnavailable, openExternalUrl, readFar = async () => null } = deps;
  const { dialogs, menus, system } = platform;
  // Both functions come from one store, so quitting clears what `open` has written.
  const { materializeDataUrlToTemp, cleanupTempMediaFiles } = createTemporaryMedia();

  /** A file that only the engine's machine has comes as data; all else stays what it is. */
  async function resolveMediaForSave(source: string): Promise<string> {
    const place = mediaPlace(source);
    // A file on this machine wins over one with the same path on the engine's machine, and spares
    // the transfer.
    if (place === 'web' || place === 'embedded' || (await mediaFileExists(source))) return source;
    // If neither machine has it, the source goes on unchanged, and the step that follows reports
    // the failure.
    return (await readFar(source)) ?? source;
  }

  async function save(window: AppWindow, source: string, name: string): Promise<boolean> {
    const askWhere = (suggested: string) => dialogs.save({ window, name: suggested });
    // The check is passed as a function, because its answer may change while the dialog stands
    // open.
    return saveMedia(await resolveMediaForSave(source), name, askWhere, () => !rootUnavailable());
  }

  async function open(asked: string, name: string): Promise<void> {
    const source = await resolveMediaForSave(asked);
    // The place is judged after resolving: `/tmp/a.png` is local as asked, but embedded once its
    // bytes came from the other machine.
    const place = mediaPlace(source);
    if (place === 'web') return openExternalUrl(source);
    const path =
      place === 'embedded' ? await materializeDataUrlToTemp(source, name) : (await findMediaFile(source))?.path;
    // `path` is missing when the data URL was refused or no readable file was found. An empty text
    // from `openWithoutRunning` means success.
    const failure = path ? await openWithoutRunning(system, path) : 'there is no such file';
    if (!failure) return;
    console.error('[media] open failed:', failure);
    // The failure is sent and not thrown; thrown, it would reach the `catch` of `showMediaMenu`
    // and be reported twice.
    send('media-failed', 'open', name);
  }

  /** A message without an answer passes no guard, and the menu may stand open for long: so it asks twice. */
  async function showMediaMenu(
    { window }: Caller,
    source: string,
    name: string,
    labels: { open: string; saveAs: string },
  ) {
    if (rootUnavailable() || !source) return;
    // Declared outside the `try` so that the `catch` knows what failed. It is still unset if the
    // menu itself fails, and then the page hears nothing.
    let wish: 'open' | 'save' | undefined;
    try {
      const chosen = await menus.popup(window, [labels.open, labels.saveAs]);
      // Compared with null, because 0 is a valid choice: the first entry, open.
      if (chosen === null || rootUnavailable()) return;
      wish = chosen === 0 ? 'open' : 'save';
      // Without `await` a rejection would pass by the `catch` below.
      await (wish === 'open' ? open(source, name) : save(window, source, name));
    } catch (error) {
      console.error('[media] menu failed:', error); // Nobody waits for an answer.
      if (wish) send('media-failed', wish, name);
    }
  }

  return {
    handlers: {
      'read-media-file': async (path: string) => (await readMediaAsDataUrl(path)) ?? readFar(path),
      'media-file-exists': async (path: string) => (await mediaFileExists(path)) || (await readFar(path)) !== null,
      'save-media-file': { fromPage: ({ window }: Caller, source: string, name: string) => save(window, source, name) },
    },
    showMediaMenu,
    cleanupTempMediaFiles,
  };
}
