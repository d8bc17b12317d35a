import { createContext, useContext } from 'react';
import type { UpdateCheckResult } from '../../../bridge/channels/app.ts';
import { mayQuit } from '../../quitting/index.ts';
import { refusalOf } from '../../refusal.ts';
import { createStore } from '../../store.ts';
import type { DesktopUpdate } from './states.ts';

function afterCheck(result: UpdateCheckResult): DesktopUpdate {
  if (result.status === 'available') return { state: 'available', version: result.version };
  if (result.status === 'failed')
    return { state: 'check-failed', manualDownloadUrl: result.manualDownloadUrl ?? undefined, error: result.reason };
  return { state: result.status === 'up-to-date' ? 'uptodate' : 'unavailable' };
}

/** The application's own update, as the sidebar and the settings both show it. */
export function createDesktopUpdate() {
  const { get, subscribe, set } = createStore<DesktopUpdate>({ state: 'none' });
  const enter = (next: DesktopUpdate) => set({ version: get().version, ...next });

  async function checkDesktopUpdate(): Promise<void> {
    enter({ state: 'checking' });
    const result = await window.ostrelAPI
      .checkForUpdates()
      .then(afterCheck, () => ({ state: 'check-failed' }) as const);
    // The download may have begun, or ended, before the check answers.
    if (get().state === 'checking') enter(result);
  }

  /** Restarts into an update that is there; else downloads it. */
  async function handleDesktopUpdate(): Promise<void> {
    const { state } = get();
    if (state === 'downloading') return;
    try {
      if (state === 'ready') {
        if ((await mayQuit('restart')) && (await window.ostrelAPI.installUpdate())) enter({ state: 'installing' });
        return;
      }
      enter({ state: 'downloading' });
      const downloaded = await window.ostrelAPI.downloadUpdate();
      if (get().state === 'downloading') enter({ state: downloaded ? 'ready' : 'error' });
    } catch (failure) {
      enter({ state: 'error', error: refusalOf(failure) });
    }
  }

  /** On a slow machine the check of the start is over before the page listens. */
  async function catchUp(): Promise<void> {
    const offer = await window.ostrelAPI.getOfferedUpdate();
    if (offer && get().state === 'none')
      enter({ state: offer.downloaded ? 'ready' : 'available', version: offer.version });
  }

  /** Follows the updater until the returned function is called. */
  function follow(): () => void {
    const api = window.ostrelAPI;
    const offs = [
      api.onUpdateAvailable(({ version }) => enter({ state: 'available', version })),
      api.onUpdateDownloadProgress(({ percent }) => enter({ state: 'downloading', percent })),
      api.onUpdateDownloaded(() => enter({ state: 'ready' })),
      api.onUpdateError((error) => enter({ state: 'error', error })),
    ];
    catchUp().catch(() => {}); // refused while the data root is locked
    return () => {
      for (const off of offs) off();
    };
  }

  return { get, subscribe, follow, checkDesktopUpdate, handleDesktopUpdate };
}

export const DesktopUpdateContext = createContext(createDesktopUpdate());

export const useDesktopUpdate = () => useContext(DesktopUpdateContext);
