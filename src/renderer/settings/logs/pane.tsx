/*
 * Shows the end of one log file, with a choice between the files and a button to read again. The
 * logs store holds the chosen file, the text and the failure; the pane starts a read when it
 * mounts and draws what the store reports.
 */
import { useEffect } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Banner, Button, Choice, Icon } from '../../ui/index.ts';
import { hostOf } from '../connection/store.ts';
import { OutcomeBanner } from '../outcome.tsx';
import { Output } from '../output.tsx';
import { useSettings } from '../settings-data.ts';
import { LOG_FILES, OWN_LOG } from './store.ts';

export function LogsPane() {
  const { t } = useI18n();
  const { logs, connection } = useSettings();
  const stored = useStore(connection, (state) => state.stored);
  const { file, tail, failure } = useStore(logs);
  // Called without a name, it reads the file chosen last. The void keeps the promise from being
  // returned, since React takes an effect's return value for its cleanup.
  useEffect(() => void logs.loadLogs(), [logs]);

  // The file names are widened to string, the type of the store's file.
  const options = LOG_FILES.map(({ file, label, icon }) => ({
    value: file as string,
    className: 'ends',
    label: (
      <>
        <Icon name={icon} size={14} />
        {label}
      </>
    ),
  }));
  return (
    <>
      <p className="soft">{t('settings.supportLogsHint')}</p>
      <div className="ends">
        <Choice label={t('settings.logsSection')} value={file} onChange={logs.loadLogs} options={options} />
        <span className="fill" />
        <Button icon="refresh" onClick={() => logs.loadLogs()}>
          {t('settings.refresh')}
        </Button>
      </div>
      {stored?.mode === 'remote' && file !== OWN_LOG && (
        <Banner>{t('remote.byAddress.logsHere', { host: hostOf(stored) })}</Banner>
      )}
      <OutcomeBanner outcome={failure} />
      {tail && (
        <>
          <p className="soft">
            <span className="code">{tail.path}</span>
          </p>
          <Output fromEnd label={tail.path} text={tail.content || t('settings.emptyLog')} />
        </>
      )}
    </>
  );
}
