import type { AppWindow, Caller, Platform } from '../../platform/types.ts';
import { mediaPlace } from '../../shared/media.ts';
import { openWithoutRunning } from './open.ts';
import { findMediaFile, mediaFileExists, readMediaAsDataUrl } from './read.ts';
import { saveMedia } from './save.ts';
import { createTemporaryMedia } from './temporary.ts';

interface MediaDeps {
  platform: Pick<Platform, 'dialogs' | 'menus' | 'system'>;
  rootUnavailable(): boolean;
  openExternalUrl(address: string): void;
}

export function createMedia({ platform: { dialogs, menus, system }, rootUnavailable, openExternalUrl }: MediaDeps) {
  const { materializeDataUrlToTemp, cleanupTempMediaFiles } = createTemporaryMedia();

  function save(window: AppWindow, source: string, name: string): Promise<boolean> {
    const askWhere = (suggested: string) => dialogs.save({ window, name: suggested });
    return saveMedia(source, name, askWhere, () => !rootUnavailable());
  }

  async function open(source: string, name: string): Promise<void> {
    const place = mediaPlace(source);
    if (place === 'web') return openExternalUrl(source);
    const path =
      place === 'embedded' ? await materializeDataUrlToTemp(source, name) : (await findMediaFile(source))?.path;
    const failure = path ? await openWithoutRunning(system, path) : 'there is no such file';
    if (failure) console.error('[media] open failed:', failure);
  }

  /** A message without an answer passes no guard, and the menu may stand open for long: so it asks twice. */
  async function showMediaMenu(
    { window }: Caller,
    source: string,
    name: string,
    labels: { open: string; saveAs: string },
  ) {
    if (rootUnavailable() || !source) return;
    try {
      const chosen = await menus.popup(window, [labels.open, labels.saveAs]);
      if (chosen === null || rootUnavailable()) return;
      await (chosen === 0 ? open(source, name) : save(window, source, name));
    } catch (error) {
      console.error('[media] menu failed:', error); // Nobody waits for an answer.
    }
  }

  return {
    handlers: {
      'read-media-file': readMediaAsDataUrl,
      'media-file-exists': mediaFileExists,
      'save-media-file': { fromPage: ({ window }: Caller, source: string, name: string) => save(window, source, name) },
    },
    showMediaMenu,
    cleanupTempMediaFiles,
  };
}
