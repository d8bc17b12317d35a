import { NETWORK_KEYS, proxyAddress } from '../../../shared/engine/proxy.ts';
import { t } from '../../i18n/index.ts';
import { failed, type Outcome, type PaneScope } from '../outcome.tsx';
import { createPaneStore } from '../pane-store.ts';

const SAVED_SHOWN_MS = 2000;

type Setting = keyof typeof NETWORK_KEYS;

interface NetworkState {
  /** Absent until it is read. */
  forceIpv4?: boolean;
  httpProxy?: string;
  unread?: Outcome;
  faults: Partial<Record<Setting, Outcome>>;
  saved?: string;
}

/** The engine's way to the network. Each setting is written at once, and shows only what stands in the file. */
export function createNetworkStore({ profile, tell }: PaneScope) {
  const api = window.ostrelAPI;
  const { change, ...store } = createPaneStore<NetworkState>({ faults: {} });
  const { get } = store;
  const stored = { forceIpv4: false, httpProxy: '' };
  let readFor: string | undefined;
  let lastWrite = Promise.resolve(true);
  let savedTimer: ReturnType<typeof setTimeout> | undefined;

  const setFault = (setting: Setting, fault?: Outcome) => change({ faults: { ...get().faults, [setting]: fault } });

  /** Reads once for each `engine`: an SSH engine has a file of its own. */
  async function load(engine: string): Promise<void> {
    if (readFor === engine) return;
    readFor = engine;
    change({ forceIpv4: undefined, httpProxy: undefined, unread: undefined, faults: {} });
    try {
      const [ipv4, proxy] = await Promise.all(
        [NETWORK_KEYS.forceIpv4, NETWORK_KEYS.httpProxy].map((key) => api.getConfig(key, profile)),
      );
      if (readFor !== engine) return;
      change(Object.assign(stored, { forceIpv4: /^(true|yes|on)$/i.test(ipv4 ?? ''), httpProxy: proxy ?? '' }));
    } catch (failure) {
      if (readFor !== engine) return;
      readFor = undefined;
      change({ unread: failed(t('settingsPanes.notRead'), failure) });
    }
  }

  /** One after the other, so that the last choice is the one that stays. False when it wasn't written. */
  function save<Name extends Setting>(setting: Name, value: (typeof stored)[Name]): Promise<boolean> {
    setFault(setting);
    lastWrite = lastWrite.then(async () => {
      if (stored[setting] === value) return true;
      try {
        if (!(await api.setConfig(NETWORK_KEYS[setting], value, profile))) throw new Error();
      } catch (failure) {
        setFault(setting, tell(failed(t('settingsPanes.notSaved'), failure)));
        return false;
      }
      stored[setting] = value;
      await showSaved();
      return true;
    });
    return lastWrite;
  }

  async function showSaved(): Promise<void> {
    const waits = await api.isEngineRenewalWaiting(profile).catch(() => false); // it is saved either way
    change({ saved: t(waits ? 'settingsPanes.savedForLater' : 'settings.saved') });
    clearTimeout(savedTimer);
    savedTimer = setTimeout(() => change({ saved: undefined }), SAVED_SHOWN_MS * (waits ? 3 : 1));
  }

  return {
    ...store,
    load,
    async setForceIpv4(forceIpv4: boolean): Promise<void> {
      change({ forceIpv4 });
      if (!(await save('forceIpv4', forceIpv4))) change({ forceIpv4: stored.forceIpv4 });
    },
    typeProxy(httpProxy: string): void {
      change({ httpProxy });
      setFault('httpProxy'); // it was about the text before
    },
    async saveHttpProxy(): Promise<void> {
      const typed = get().httpProxy;
      if (typed === undefined) return;
      const address = typed === stored.httpProxy ? typed : proxyAddress(typed);
      if (address === undefined) return setFault('httpProxy', tell(failed(t('settingsPanes.badProxy'))));
      change({ httpProxy: address });
      await save('httpProxy', address);
    },
  };
}
