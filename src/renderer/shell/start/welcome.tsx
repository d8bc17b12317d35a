import { useState } from 'react';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { BackendStartupDiagnosis } from '../../engine/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { useArtifactDistribution } from '../../settings/index.ts';
import { Button, Icon } from '../../ui/index.ts';
import { InstallLog } from './install-log.tsx';
import { OstrelLogo } from './logo.tsx';
import { ManualInstall, useManualInstallCommand } from './manual-install.tsx';
import { RemoteView, useRemoteAttempt } from './welcome-remote.tsx';
import { SshView, useSshAttempt } from './welcome-ssh.tsx';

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

type Panel = 'none' | 'remote' | 'ssh';

interface ViewProps extends WelcomeProps {
  onOpen(panel: Panel): void;
}

/** Shown when there is no engine to work with: says why, if it is known, and offers the ways on. */
export function Welcome(props: WelcomeProps) {
  const [panel, setPanel] = useState<Panel>('none');
  const remote = useRemoteAttempt(props.onRecheck);
  const ssh = useSshAttempt(props.onRecheck);
  if (panel === 'ssh') return <SshView attempt={ssh} onBack={() => setPanel('none')} />;
  if (panel === 'remote') return <RemoteView attempt={remote} onBack={() => setPanel('none')} />;
  const View = props.error === undefined ? Choices : InstallIssue;
  return <View {...props} onOpen={setPanel} />;
}

/** The ways to an engine on another machine. */
function FarWays({ onOpen }: Pick<ViewProps, 'onOpen'>) {
  const { t } = useI18n();
  return (
    <div className="do">
      <Button size="large" onClick={() => onOpen('ssh')}>
        {t('settings.connectSsh')}
      </Button>
      <Button size="large" onClick={() => onOpen('remote')}>
        {t('welcome.connectRemote')}
      </Button>
    </div>
  );
}

function Choices({ onStart, onOpen }: ViewProps) {
  const { t } = useI18n();
  const online = useArtifactDistribution() === 'online';
  return (
    <main className="screen">
      <div className="column wide">
        <header>
          <OstrelLogo size={44} />
          <h1>{t('welcome.title')}</h1>
          <p className="read">{t('welcome.subtitle')}</p>
        </header>
        <div className="ways">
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
          <section className="card way">
            <Icon name="server" size={20} />
            <h2>{t('welcome.remoteModeTitle')}</h2>
            <p className="soft">{t('welcome.remoteModeDescription')}</p>
            <FarWays onOpen={onOpen} />
          </section>
        </div>
      </div>
    </main>
  );
}

function InstallIssue({ error, detail, log, connectionMode, onStart, onRecheck, onSwitchToLocal, onOpen }: ViewProps) {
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
        <p className="or note faint">{t('welcome.dividerOr')}</p>
        <FarWays onOpen={onOpen} />
        {log && <InstallLog log={log} />}
      </div>
    </main>
  );
}
