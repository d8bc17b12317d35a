/*
 * Joins the page's three tabs: the sources of models, the saved models and the side tasks. The
 * state that must outlive a change of tab, or be reached from another one, is kept here: the route
 * editor, the library and the opened model editor. Errands from elsewhere arrive through a store
 * and are turned into a tab and an opened place. A model saved in the editor makes the library
 * reload.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import type { ListedModel } from '../../shared/models/saved-model.ts';
import { useI18n } from '../i18n/index.ts';
import { type ProvidersErrand, providersErrand, useRouteEditor } from '../providers/index.ts';
import { useStore } from '../store.ts';
import { Button, Empty, PageFrame } from '../ui/index.ts';
import { ModelEditor } from './editor/model-editor.tsx';
import { findKeyField } from './find-key-field.ts';
import { Models } from './library/models.tsx';
import { useLibrary } from './library/use-library.ts';
import { SideTasks } from './side-tasks/side-tasks.tsx';
import { showRouteEditor } from './sources/route-section.tsx';
import { Sources } from './sources/sources.tsx';
import { useOpening } from './use-opening.ts';
import './models.css';

/**
 * The keys are the tabs' values, and their order is the order of the tabs.
 */
const TABS = {
  providers: { label: 'navigation.providers', title: 'providers.title', about: 'providers.subtitle' },
  models: { label: 'models.title', title: 'models.title', about: 'models.subtitle' },
  auxiliary: {
    label: 'constants.auxiliaryTitle',
    title: 'constants.auxiliaryTitle',
    about: 'constants.auxiliaryDescription',
  },
};
type Tab = keyof typeof TABS;

interface ProvidersProps {
  profile: string;
  visible: boolean;
  /** The engine runs on this machine. */
  local: boolean;
}

/** How a profile reaches its models. Whoever shows it makes it anew for another profile or connection. */
export function Providers({ profile, visible, local }: ProvidersProps) {
  const { t } = useI18n();
  const [tab, setTab] = useState<Tab>('providers');
  // Kept here because `Sources` is unmounted with its tab, and because an errand has to open this
  // part from outside.
  const [ownKeysOpen, setOwnKeysOpen] = useState(false);
  // The editor and the library count as visible only while their own tab is shown.
  const editor = useRouteEditor({ profile, local, visible: visible && tab === 'providers' });
  const library = useLibrary(profile, visible && tab === 'models');
  // Without a `row` the editor starts a new model; `atKey` is set when an errand is about the key.
  const modelEditor = useOpening<{ row?: ListedModel; atKey?: boolean }>();

  // An effect event, so it sees the current `editor` without making the effect below run again
  // whenever that changes.
  const runErrand = useEffectEvent(async (errand: ProvidersErrand) => {
    if (errand.at === 'models') return setTab('models');
    // The place is either one of two names on the providers tab or the saved model's row that has
    // the key's field.
    const place = await findKeyField(errand, editor);
    // Draws the tab at once, so that its content is mounted before the next lines open something
    // in it. A plain `setTab` would be applied only later.
    flushSync(() => setTab(typeof place === 'string' ? 'providers' : 'models'));
    if (place === 'route-editor') showRouteEditor(editor, true);
    else if (place === 'vendor-cards') setOwnKeysOpen(true);
    else modelEditor.open({ row: place, atKey: true });
  });
  const errand = useStore(providersErrand);
  // An errand that comes while the page is hidden stays in the store and is run once the page is
  // visible.
  useEffect(() => {
    if (!errand || !visible) return;
    // Taken out before it runs, so that it is done once. The change triggers this effect again,
    // which then finds nothing and returns.
    providersErrand.set(undefined);
    void runErrand(errand);
  }, [errand, visible]);

  const tabs = Object.entries(TABS).map(([value, { label }]) => ({ value: value as Tab, label: t(label) }));
  const addModel = (
    <Button kind="primary" icon="plus" onClick={() => modelEditor.open({})}>
      {t('models.addModel')}
    </Button>
  );
  const { opening } = modelEditor;
  return (
    <>
      <PageFrame
        className="providers-page"
        title={t(TABS[tab].title)}
        description={t(tab === 'models' && !local ? 'remote.ssh.modelsThere' : TABS[tab].about)}
        actions={tab === 'models' && addModel}
        tabs={{ value: tab, onChange: setTab, tabs }}
      >
        {tab === 'providers' && (
          <Sources
            editor={editor}
            local={local}
            visible={visible}
            ownKeys={{ open: ownKeysOpen, onOpenChange: setOwnKeysOpen }}
            onShowModels={() => setTab('models')}
          />
        )}
        {tab === 'models' && <Models profile={profile} library={library} onEdit={(row) => modelEditor.open({ row })} />}
        {tab === 'auxiliary' && local && <SideTasks profile={profile} visible={visible} />}
        {tab === 'auxiliary' && !local && (
          <Empty icon="server" title={t('remote.ssh.noSideTasks')}>
            {t('remote.ssh.noSideTasksHint')}
          </Empty>
        )}
      </PageFrame>
      {opening && (
        <ModelEditor
          key={opening.key}
          {...opening.subject}
          open={opening.open}
          local={local}
          profile={profile}
          onClose={modelEditor.close}
          onSaved={library.reload}
        />
      )}
    </>
  );
}
