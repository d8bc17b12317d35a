/*
 * Shows backup, import and, where another installation was found, the offer to migrate from it.
 * The buttons start jobs in the data store, whose state comes back as busy buttons and outcome
 * banners. Whether an import runs is read from the window's own import store instead.
 */
import { type ReactNode, useEffect } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Banner, Button, IconButton } from '../../ui/index.ts';
import { runsElsewhere } from '../connection/store.ts';
import { MarkedText } from '../marked-text.tsx';
import { type Outcome, OutcomeBanner } from '../outcome.tsx';
import { Output } from '../output.tsx';
import { Piece } from '../piece.tsx';
import { useSettings } from '../settings-data.ts';
import { useImporting } from './importing.ts';

export function DataPane() {
  const { t } = useI18n();
  const { data, connection } = useSettings();
  const isElsewhere = useStore(connection, runsElsewhere);
  const state = useStore(data);
  // `void` keeps the promise from React, which takes an effect's return value for its cleanup. The
  // search catches its own failure, so nothing is left unhandled.
  useEffect(() => void data.findOpenClaw(), [data]);

  // An import can outlast the settings, and a data store made anew starts out empty. Read from
  // there, the button would look free while an import is still at work.
  const importing = useStore(useImporting(), ({ isRunning }) => isRunning);
  const backingUp = state.backup === 'running';
  return (
    <>
      <p className="soft">{t('settings.dataHint')}</p>
      {isElsewhere && <Banner tone="warn">{t('remote.backupsAreLocal')}</Banner>}
      <Piece
        title={t('settings.exportBackup')}
        note={t('settings.supportBackupHint')}
        end={
          <Button icon="download" busy={backingUp} onClick={data.handleBackup}>
            {t(backingUp ? 'settings.backingUp' : 'settings.exportBackup')}
          </Button>
        }
      >
        {ended(state.backup)}
      </Piece>
      <Piece
        title={t('settings.importBackup')}
        note={t('settingsPanes.importHint')}
        end={
          <Button icon="upload" busy={importing} onClick={data.handleImport}>
            {t(importing ? 'settings.importing' : 'settings.importBackup')}
          </Button>
        }
      >
        {ended(state.import)}
      </Piece>
      {state.openclawPath && <MigrationOffer path={state.openclawPath} />}
    </>
  );
}

/**
 * A running job gives `false`, which React draws as nothing; the busy button tells of it.
 * Otherwise the banner gets the outcome, or undefined before the first run.
 */
const ended = (job?: 'running' | Outcome): ReactNode => job !== 'running' && <OutcomeBanner outcome={job} />;

/**
 * Stands as long as `openclawPath` is set. A finished migration leaves the path alone, so its log
 * and outcome stay readable until the user dismisses the offer by either button.
 */
function MigrationOffer({ path }: { path: string }) {
  const { t } = useI18n();
  const { data } = useSettings();
  const { migration, migrationLog } = useStore(data);
  const title = t('settings.migrationDetected');
  return (
    <Piece
      title={title}
      note={<MarkedText of="settings.migrationDesc" values={{ path }} />}
      end={<IconButton icon="close" label={t('settings.migrationDismiss')} onClick={data.handleDismissMigration} />}
    >
      {migrationLog && <Output fromEnd label={title} text={migrationLog} />}
      {ended(migration)}
      <div className="ends">
        <Button kind="primary" busy={migration === 'running'} onClick={data.handleMigrate}>
          {t(migration === 'running' ? 'settings.migrating' : 'settings.migrateToOstrel')}
        </Button>
        <Button kind="quiet" onClick={data.handleDismissMigration}>
          {t('settings.skip')}
        </Button>
      </div>
    </Piece>
  );
}
