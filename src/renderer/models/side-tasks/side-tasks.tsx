/*
 * Shows a card for each side task except `vision`, and opens a dialog to edit the one that is
 * pressed. The list comes from a single reading for the profile, wanted only while the page is
 * visible. Saving and resetting both load that reading again before their toast appears, so
 * nothing here patches the list by hand.
 */
import { useCallback, useState } from 'react';
import type { AuxiliaryTaskConfig } from '../../../shared/models/auxiliary-tasks.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { useI18n } from '../../i18n/index.ts';
import { providerLabelKey } from '../../providers/index.ts';
import { Button, Card, IconButton, LoadFailure, Skeleton, toast } from '../../ui/index.ts';
import { useReading } from '../../use-reading.ts';
import { useOpening } from '../use-opening.ts';
import { TASK_LABELS } from './labels.ts';
import { SideTaskDialog } from './side-task-dialog.tsx';

/** The engine's side tasks, each with the model that does it. */
export function SideTasks({ profile, visible }: { profile: string; visible: boolean }) {
  const { t } = useI18n();
  // Stays the same function until the profile changes, so a mere render does not hand `useReading`
  // a new reader.
  const read = useCallback(() => window.ostrelAPI.getAuxiliaryConfig(profile), [profile]);
  const tasks = useReading(read, { wanted: visible });
  const { opening, open, close } = useOpening<AuxiliaryTaskConfig>();
  const [resetting, setResetting] = useState(false);
  // Once there is a value, the cards stay even if `failure` is set; the skeleton and the notice
  // are for when there is none. This return has to stand below the hooks, which React needs in the
  // same order on each render.
  if (!tasks.value)
    return tasks.failure === undefined ? (
      <Skeleton />
    ) : (
      <LoadFailure onRetry={tasks.reload}>{t('providers.loadFailed')}</LoadFailure>
    );

  async function resetAll() {
    const done = await whileBusy(setResetting, async () => {
      const isReset = await window.ostrelAPI.resetAuxiliaryConfig(profile).catch(() => false); // Told like a refusal.
      // Runs after a refused reset too, and within the work given to `whileBusy`, so the button's
      // busy time includes the reload.
      await tasks.reload();
      return isReset;
    });
    toast(t(done ? 'constants.auxiliaryResetSuccess' : 'setup.saveFailed'), {
      id: 'side-tasks',
      tone: done ? 'ok' : 'bad',
    });
  }

  async function onSaved() {
    // The dialog closes only after the new list has been asked for and awaited, so it does not
    // uncover the old cards first.
    await tasks.reload();
    close();
    toast(t('constants.auxiliarySaved'), { id: 'side-tasks', tone: 'ok' });
  }

  // `opening.key` gives each opening a dialog of its own, whose draft starts from the config of
  // the card that was pressed.
  return (
    <>
      <div className="cards">
        {tasks.value
          .filter(({ task }) => task !== 'vision')
          .map((config) => (
            <TaskCard key={config.task} config={config} onEdit={() => open(config)} />
          ))}
      </div>
      <div className="tools">
        <Button icon="undo" busy={resetting} onClick={resetAll}>
          {t('constants.auxiliaryResetAll')}
        </Button>
      </div>
      {opening && (
        <SideTaskDialog
          key={opening.key}
          open={opening.open}
          config={opening.subject}
          profile={profile}
          onSaved={onSaved}
          onClose={close}
        />
      )}
    </>
  );
}

/**
 * The card and its edit button call the same `onEdit`, so the button is kept out of the tab order.
 * A task on `auto` shows no route. For others the provider and model are joined by a dot, and an
 * empty model leaves the provider's name alone without one.
 */
function TaskCard({ config, onEdit }: { config: AuxiliaryTaskConfig; onEdit(): void }) {
  const { t } = useI18n();
  const { name, hint, icon } = TASK_LABELS[config.task];
  return (
    <Card
      title={t(name)}
      icon={icon}
      onOpen={onEdit}
      end={<IconButton icon="edit" label={t('common.edit')} tabIndex={-1} onClick={onEdit} />}
    >
      <p className="note soft">{t(hint)}</p>
      {config.provider !== 'auto' && (
        <p>
          <span className="code">
            {[t(providerLabelKey(config.provider)), config.model].filter(Boolean).join(' · ')}
          </span>
        </p>
      )}
    </Card>
  );
}
