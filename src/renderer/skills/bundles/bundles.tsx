/*
 * Lists the installed bundles of a profile as cards, with a place to import another and a dialog
 * for the opened one. `refresh` is the one source of the list: it runs when the view becomes
 * visible, after an import and after a removal. The list is undefined until the first read ends,
 * which tells loading from empty.
 */
import { useCallback, useEffect, useState } from 'react';
import { BUILD_SETTINGS } from '../../../shared/build-settings.ts';
import { type BundleMarker, isSingleSkill } from '../../../shared/skills/records.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Card, Empty, Icon, Skeleton } from '../../ui/index.ts';
import { useLatest } from '../../use-latest.ts';
import { bundleInWords } from '../shipped.ts';
import { BundleDialog, SourceBadge } from './bundle-dialog.tsx';
import { BundleDrop } from './bundle-drop.tsx';

/** The bundles of one profile; another profile needs another of these. */
export function Bundles({ profile, visible }: { profile: string; visible: boolean }) {
  const { t } = useI18n();
  const [bundles, setBundles] = useState<BundleMarker[]>();
  const [opened, setOpened] = useState<BundleMarker>();
  const [importError, setImportError] = useState<string>();
  const begin = useLatest();
  const { registryPage } = BUILD_SETTINGS;

  // Reads can overlap, for example after an import and a removal; only the newest may set the
  // list.
  const refresh = useCallback(async () => {
    const isNewest = begin();
    // A list that can't be read leaves the cards as they are.
    const markers = await window.ostrelAPI.listInstalledBundles(profile).catch(() => undefined);
    // Markers of single skills are left out: three markers with one such among them give two
    // cards. If the first read fails there are no earlier cards, so the list becomes empty and the
    // skeleton goes.
    if (isNewest()) setBundles((before) => markers?.filter((marker) => !isSingleSkill(marker)) ?? before ?? []);
  }, [profile, begin]);

  // Nothing is read while hidden, and each return to view reads again.
  useEffect(() => {
    if (visible) void refresh();
  }, [visible, refresh]);

  // The user may have closed the dialog during the removal and opened another bundle; comparing
  // the names keeps that one open. The list is read again in either case.
  function removed(bundle: BundleMarker): Promise<void> {
    setOpened((now) => (now?.name === bundle.name ? undefined : now));
    return refresh();
  }

  // The cards and the dialog get the marker after `bundleInWords`, so both show the same wording.
  // A marker without `skills` or `plugins` counts as having 0 of them. The dialog's key is the
  // bundle's name, so opening another bundle starts with fresh state.
  return (
    <>
      {registryPage && (
        <p>
          <a
            className="registry"
            href={registryPage}
            onClick={(event) => {
              // Keeps the app's own window from following the link; the address is handed to
              // `openExternal` instead.
              event.preventDefault();
              void window.ostrelAPI.openExternal(registryPage);
            }}
          >
            {t('discover.openRegistry')}
            <Icon name="open" />
          </a>
        </p>
      )}
      <BundleDrop profile={profile} onError={setImportError} onImported={refresh} />
      {importError && <Banner tone="bad">{importError}</Banner>}
      {!bundles && <Skeleton rows={2} />}
      {bundles?.length === 0 && (
        <Empty icon="package" title={t('extensions.emptyTitle')}>
          {t('extensions.emptyText')}
        </Empty>
      )}
      <div className="cards">
        {bundles
          ?.map((marker) => bundleInWords(marker, t))
          .map((bundle) => (
            <Card
              key={bundle.name}
              title={bundle.displayName || bundle.name}
              end={<SourceBadge source={bundle.source} />}
              onOpen={() => setOpened(bundle)}
            >
              <span className="note faint">v{bundle.version}</span>
              {bundle.description && <p className="soft">{bundle.description}</p>}
              {bundle.publisher && (
                <span className="note soft">{t('extensions.publishedBy', { publisher: bundle.publisher })}</span>
              )}
              <span className="note soft">
                {t('extensions.meta', {
                  count: bundle.skills?.length ?? 0,
                  skills: bundle.skills?.length ?? 0,
                  plugins: bundle.plugins?.length ?? 0,
                })}
              </span>
            </Card>
          ))}
      </div>
      {opened && (
        <BundleDialog
          key={opened.name}
          bundle={opened}
          profile={profile}
          onClose={() => setOpened(undefined)}
          onRemoved={() => removed(opened)}
        />
      )}
    </>
  );
}
