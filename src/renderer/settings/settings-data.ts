import { createContext, useContext, useEffect, useMemo, useRef } from 'react';
import { createHealthPage } from '../health/index.ts';
import { joined } from '../i18n/index.ts';
import { toast } from '../ui/index.ts';
import { createAboutStore } from './about/store.ts';
import { createNetworkStore } from './connection/network-store.ts';
import { createServerKeyStore } from './connection/server-key-store.ts';
import { createConnectionStore } from './connection/store.ts';
import { type Importing, useImporting } from './data/importing.ts';
import { createDataStore } from './data/store.ts';
import { createLogsStore } from './logs/store.ts';
import type { SettingsSection } from './navigation.ts';
import type { PaneScope } from './outcome.tsx';

interface SettingsView {
  profile?: string;
  /** The section that the user sees; none once the settings close. */
  section?: SettingsSection;
  /** The section as the caller named it: an alias may mean a place within it. */
  requested?: string;
  openSeq: number;
  /** For a pane that leads to another page. */
  close?(): void;
}

/** A store for each pane: what was typed there and what runs there outlives a change of section. */
function createStores(profile: string, isShown: (section: SettingsSection) => boolean, importing: Importing) {
  const scope = (section: SettingsSection): PaneScope => ({
    profile,
    tell(outcome) {
      const { tone, text, detail, note } = outcome;
      if (!isShown(section)) toast(joined(text, detail, note), { tone, ...(detail && { durationMs: null }) });
      return outcome;
    },
  });
  return {
    profile,
    connection: createConnectionStore(scope('connection')),
    network: createNetworkStore(scope('connection')),
    serverKey: createServerKeyStore(scope('connection')),
    data: createDataStore(scope('data'), importing),
    about: createAboutStore(scope('about')),
    health: createHealthPage(profile),
    logs: createLogsStore(),
  };
}

export type SettingsData = ReturnType<typeof useSettingsData>;

/** Made with the window of settings and gone with it; another profile begins anew. */
export function useSettingsData({ profile, section, requested, openSeq, close }: SettingsView) {
  const name = profile || 'default';
  const shown = useRef<{ profile: string; section?: SettingsSection }>(undefined);
  useEffect(() => {
    shown.current = { profile: name, section };
    return () => {
      shown.current = undefined;
    };
  }, [name, section]);

  const importing = useImporting();
  const stores = useMemo(() => {
    const isShown = (asked: SettingsSection) => shown.current?.profile === name && shown.current.section === asked;
    return createStores(name, isShown, importing);
  }, [name, importing]);
  useEffect(() => stores.connection.follow(), [stores]);
  return useMemo(() => ({ ...stores, requested, openSeq, close }), [stores, requested, openSeq, close]);
}

export const SettingsDataContext = createContext<SettingsData | null>(null);

export function useSettings(): SettingsData {
  const data = useContext(SettingsDataContext);
  if (!data) throw new Error('useSettings must be used within the settings');
  return data;
}
