import type { ConnectionMode } from '../../../shared/connection.ts';
import { useI18n } from '../../i18n/index.ts';
import { useArtifactDistribution } from '../../settings/index.ts';
import { Button, Icon } from '../../ui/index.ts';
import { OstrelLogo } from './logo.tsx';

export interface WelcomeProps {
  /** Why the last attempt led nowhere. */
  error?: string;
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

function InstallIssue({ error, connectionMode, onStart, onRecheck, onSwitchToLocal }: WelcomeProps) {
  const { t } = useI18n();
  return (
    <main className="screen">
      <div className="column">
        <header>
          <OstrelLogo size={44} />
          <h1>{t('welcome.installIssueTitle')}</h1>
          <p className="read lines" role="alert">
            {error}
          </p>
        </header>
        <div className="do">
          <Button kind="primary" size="large" onClick={onStart}>
            {t('welcome.retryInstall')}
          </Button>
          <Button size="large" onClick={onRecheck}>
            {t('welcome.recheck')}
          </Button>
          {connectionMode !== 'local' && (
            <Button size="large" onClick={onSwitchToLocal}>
              {t('welcome.switchToLocal')}
            </Button>
          )}
        </div>
      </div>
    </main>
  );
}
