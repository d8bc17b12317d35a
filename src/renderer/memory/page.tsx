/*
 * Reads an agent's memory, the chosen provider and the list of providers in one go, and hands them
 * to the tabs. Each tab writes for itself; those given `onRefresh` can have everything read again,
 * so the capacity bars follow a change. The soul tab is handed none of this data.
 */
import { useCallback, useState } from 'react';
import { MEMORY_PROVIDER_SETTING } from '../../shared/engine/memory.ts';
import { useI18n } from '../i18n/index.ts';
import { Boundary, IconButton, LoadFailure, PageFrame, Skeleton, Tabs } from '../ui/index.ts';
import { useReading } from '../use-reading.ts';
import { CapacityCards } from './capacity.tsx';
import { MemoryEntries } from './entries.tsx';
import { MemoryProviders } from './providers.tsx';
import { Soul } from './soul.tsx';
import { TextEditor } from './text-editor.tsx';
import './memory.css';

/**
 * Order on screen, with the key of each label. A new tab also needs its branch in the page below.
 */
const TABS = [
  ['entries', 'memory.agentMemory'],
  ['profile', 'memory.userProfile'],
  ['providers', 'memory.providersTitle'],
  ['soul', 'soul.title'],
] as const;

interface MemoryProps {
  profile: string;
  /** Names the engine: what is typed for one is never offered to another. */
  connection: string;
  visible: boolean;
}

export function Memory({ profile, connection, visible }: MemoryProps) {
  const { t, locale } = useI18n();
  const api = window.ostrelAPI;
  const [tab, setTab] = useState<(typeof TABS)[number][0]>('entries');
  // The three succeed or fail together: one rejection fails the whole reading. The function stays
  // the same until the profile changes.
  const loadData = useCallback(
    () =>
      Promise.all([
        api.readMemory(profile),
        api.getConfig(MEMORY_PROVIDER_SETTING, profile),
        api.discoverMemoryProviders(profile),
      ]),
    [profile],
  );
  const { value, failure, reload } = useReading(loadData, { wanted: visible });
  // Same order as in `loadData`. The defaults serve until the first value is there.
  const [data, activeProvider = null, providers = []] = value ?? [];
  // As JSON the two names cannot run into each other: 'a' with 'bc' differs from 'ab' with 'c'.
  const place = JSON.stringify([connection, profile]);
  const common = { profile, place, onRefresh: reload };

  // `read` is the text the user started from and goes along with the new one. A reply with an
  // error becomes a throw; without one, `success` alone tells the editor how it went.
  async function writeUserProfile(text: string, read: string) {
    const { success, error } = await api.writeUserProfile(text, profile, read);
    if (error) throw new Error(error);
    return success;
  }

  // Data that is there stays on screen below the banner when a later reading fails; without any,
  // only the banner is shown. The boundary is keyed by tab, so changing tabs starts it afresh
  // after an error.
  return (
    <PageFrame
      className="memory"
      title={t('memory.title')}
      description={t('memory.subtitle')}
      actions={<IconButton icon="refresh" label={t('common.refresh')} onClick={reload} />}
      banner={failure !== undefined && <LoadFailure onRetry={reload}>{t('memory.loadFailed')}</LoadFailure>}
    >
      {(data || failure === undefined) && (
        <>
          <CapacityCards data={data} />
          <Tabs
            label={t('memory.title')}
            value={tab}
            onChange={setTab}
            tabs={TABS.map(([value, key]) => ({ value, label: t(key) }))}
          >
            {!data && <Skeleton />}
            {data && (
              <Boundary key={tab}>
                {tab === 'entries' && <MemoryEntries {...common} entries={data.memory.entries} />}
                {tab === 'profile' && (
                  <TextEditor
                    {...common}
                    what="user"
                    content={data.user.content}
                    label={t('memory.userProfileHint')}
                    placeholder={t('memory.userProfilePlaceholder')}
                    rows={8}
                    saveLabel={t('memory.saveProfile')}
                    note={(length) =>
                      t('memory.length', {
                        used: length.toLocaleString(locale),
                        limit: data.user.charLimit.toLocaleString(locale),
                      })
                    }
                    write={writeUserProfile}
                  />
                )}
                {tab === 'providers' && (
                  <MemoryProviders {...common} providers={providers} activeProvider={activeProvider} />
                )}
                {tab === 'soul' && <Soul profile={profile} place={place} visible={visible} />}
              </Boundary>
            )}
          </Tabs>
        </>
      )}
    </PageFrame>
  );
}
