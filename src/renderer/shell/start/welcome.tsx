import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { BackendStartupDiagnosis } from '../../engine/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { useArtifactDistribution } from '../../settings/index.ts';
import { Button, Icon } from '../../ui/index.ts';
import { InstallLog } from './install-log.tsx';
import { OstrelLogo } from './logo.tsx';
import { ManualInstall, useManualInstallCommand } from './manual-install.tsx';

export interface WelcomeProps {
  /** Why the last attempt led nowhere, what the installer itself said of it, and all that it wrote. */
  error?: string;
  detail?: string;
  log?: string;
  connectionMode: ConnectionMode;
  onStart(): void;
  onRecheck(): void;
  onSwitchToLocal(): void;
}

/** Shown when there is no engine to work with: says why, if it is known, and offers the ways on. */
export function Welcome({ error, ...actions }: WelcomeProps) {
  return error === undefined ? <Choices {...actions} /> : <InstallIssue error={error} {...actions} />;
}

function Choices({ onStart }: Omit<WelcomeProps, 'error'>) {
  const { t } = useI18n();
  const online = useArtifactDistribution() === 'online';
  return (
    <main className="screen">
      <div className="column">
        <header>
          <OstrelLogo size={44} />
          <h1>{t('welcome.title')}</h1>
          <p className="read">{t('welcome.subtitle')}</p>
        </header>
        <section className="card way">
          <Icon name="laptop" size={20} />
          <h2>{t('welcome.localModeTitle')}</h2>
          <p className="soft">{t('welcome.localModeDescription')}</p>
          <div className="do">
            <Button kind="primary" size="large" onClick={onStart}>
              {t('welcome.getStarted')}
            </Button>
            <p className="note faint">{t(online ? 'welcome.installSizeHint' : 'welcome.offlineInstallSizeHint')}</p>
          </div>
        </section>
      </div>
    </main>
  );
}

function InstallIssue({ error, detail, log, connectionMode, onStart, onRecheck, onSwitchToLocal }: WelcomeProps) {
  const { t } = useI18n();
  // An engine elsewhere that can't be reached is most often back in a moment; installing one here doesn't reach it.
  const local = connectionMode === 'local';
  const command = useManualInstallCommand(useArtifactDistribution() === 'online');
  const manual = command && <ManualInstall command={command} />;
  return (
    <main className="screen">
      <div className="column">
        <header>
          <OstrelLogo size={44} />
          <h1>{t('welcome.installIssueTitle')}</h1>
          <p className="read lines" role="alert">
            {error}
          </p>
          {detail && (
            <p className="soft lines">
              <bdi>{detail}</bdi>
            </p>
          )}
          {local && <BackendStartupDiagnosis onlyFailed />}
        </header>
        <div className="do">
          {local && (
            <Button kind="primary" size="large" onClick={onStart}>
              {t('welcome.retryInstall')}
            </Button>
          )}
          {local && manual}
          <Button kind={local ? undefined : 'primary'} size="large" onClick={onRecheck}>
            {t('welcome.recheck')}
          </Button>
          {!local && (
            <Button size="large" onClick={onSwitchToLocal}>
              {t('welcome.switchToLocal')}
            </Button>
          )}
          {!local && manual}
        </div>
        {log && <InstallLog log={log} />}
      </div>
    </main>
  );
}
