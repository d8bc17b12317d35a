/*
 * Lays out the page of model sources: the account, the route in force, the user's own keys or
 * server, and the keys of the tools. The parts work on the same `editor`, so the edit buttons in
 * the lower list open the route card above them through `showRouteEditor`. `local` decides what is
 * offered: without it the account's row is missing and notes take the place of what cannot be done
 * from here.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { type RouteEditor, SETTINGS_SECTIONS } from '../../providers/index.ts';
import { useArtifactDistribution, useSettingsModal } from '../../settings/index.ts';
import { useStore } from '../../store.ts';
import { Button, Disclosure } from '../../ui/index.ts';
import { ToolKeys } from './key-sections.tsx';
import { OwnKeys } from './own-keys.tsx';
import { ROUTE_EDITOR_ID, RouteSection, showRouteEditor } from './route-section.tsx';

interface SourcesProps {
  editor: RouteEditor;
  visible: boolean;
  /** The engine runs on this machine, as the account's credential and a provider's sign-in need it. */
  local: boolean;
  /**
   * Spread onto the `Disclosure`, so the parent decides whether the own keys are unfolded.
   */
  ownKeys: { open: boolean; onOpenChange(open: boolean): void };
  onShowModels(): void;
}

/** The route in force, the ways to get one, and the keys of the tools. */
export function Sources({ editor, visible, local, ownKeys, onShowModels }: SourcesProps) {
  const { t } = useI18n();
  const { openSettings } = useSettingsModal();
  const hasAccount = useArtifactDistribution() === 'online';
  // While the route is loading or unreadable, `RouteSection` does not render the element that
  // `showRouteEditor` looks for, so the edit buttons wait for `ready`. They also wait while a
  // commit runs.
  const isIdle = useStore(editor.state, ({ status, committing }) => status === 'ready' && !committing);
  // Both edit buttons do the same and differ only in their text; neither chooses a provider.
  const editButton = (label: string) => (
    <Button aria-controls={ROUTE_EDITOR_ID} disabled={!isIdle} onClick={() => showRouteEditor(editor)}>
      {t(label)}
    </Button>
  );
  // The first of `SETTINGS_SECTIONS` is drawn within `OwnKeys`, which is why the tools begin at
  // `slice(1)`.
  return (
    <>
      {!local && <p className="note soft">{t('remote.ssh.keysThere')}</p>}
      {hasAccount && local && (
        <div className="list">
          <Source name="managed">
            <Button onClick={() => openSettings('account', { profile: editor.profile })}>
              {t('providers.sources.managed.account')}
            </Button>
            <Button onClick={onShowModels}>{t('providers.sources.managed.models')}</Button>
          </Source>
        </div>
      )}
      <RouteSection editor={editor} visible={visible} />
      <div className="list">
        <Disclosure {...ownKeys} summary={t('providers.sources.byok.title')}>
          <div className="ends">
            <p className="fill note soft">{t('providers.sources.byok.hint')}</p>
            {editButton('providers.sources.byok.edit')}
          </div>
          <OwnKeys local={local} editor={editor} visible={visible} />
        </Disclosure>
        <Source name="custom">{editButton('providers.sources.custom.edit')}</Source>
      </div>
      {SETTINGS_SECTIONS.slice(1).map((section) => (
        <ToolKeys key={section.title} section={section} editor={editor} />
      ))}
    </>
  );
}

/**
 * Builds its text keys from the name: `custom` gives `providers.sources.custom.title` and
 * `providers.sources.custom.hint`.
 */
function Source({ name, children }: { name: 'managed' | 'custom'; children: ReactNode }) {
  const { t } = useI18n();
  return (
    <div className="row still">
      <div className="fill">
        <h2>{t(`providers.sources.${name}.title`)}</h2>
        <p className="note soft">{t(`providers.sources.${name}.hint`)}</p>
      </div>
      <span className="ends">{children}</span>
    </div>
  );
}
