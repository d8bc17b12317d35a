/*
 * Draws the screen for a missing or unreachable engine and switches between its views. `Welcome`
 * owns which form is open and which was left last, and shows a form, the first choice or the
 * report of a failed attempt. Both forms end in `onRecheck` once their connection is saved, so the
 * caller decides what comes next. The form last left travels down as `left`, which lets the focus
 * return to the button that had opened it.
 */
import { useEffect, useRef, useState } from 'react';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { BackendStartupDiagnosis } from '../../engine/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { useArtifactDistribution } from '../../settings/index.ts';
import { Button, Icon, moveFocus } from '../../ui/index.ts';
import { useMounted } from '../../use-mounted.ts';
import { usePolling } from '../../use-polling.ts';
import { remoteAnswers } from './install-check.ts';
import { InstallLog } from './install-log.tsx';
import { OstrelLogo } from './logo.tsx';
import { ManualInstall, useManualInstallCommand } from './manual-install.tsx';
import { NewsHeading } from './news-heading.tsx';
import { ScreenLanguage } from './screen-language.tsx';
import { RemoteView, useRemoteAttempt } from './welcome-remote.tsx';
import { SshView, useSshAttempt } from './welcome-ssh.tsx';

/**
 * Milliseconds between two questions to a remote engine that did not answer.
 */
const ASK_AGAIN_MS = 3000;

interface WelcomeProps {
  /** Why the last attempt led nowhere, what the installer itself said of it, and all that it wrote. */
  error?: string;
  detail?: string;
  log?: string;
  /** Installing once more can't help. */
  hopeless?: boolean;
  /** The user has turned back from an installation. */
  turnedBack: boolean;
  connectionMode: ConnectionMode;
  onStart(): void;
  onRecheck(): void;
  onSwitchToLocal(): void;
}

type Panel = 'none' | 'remote' | 'ssh';

interface ViewProps extends WelcomeProps {
  /** The form that the user has come back from. */
  left: Panel;
  onOpen(panel: Panel): void;
}

/** Shown when there is no engine to work with: says why, if it is known, and offers the ways on. */
export function Welcome(props: WelcomeProps) {
  // 'none' means that no form is open and one of the two overviews is shown.
  const [panel, setPanel] = useState<Panel>('none');
  const [left, setLeft] = useState<Panel>('none');
  // Both hooks run before the returns below, as React needs the same hooks in the same order on
  // each render, whichever view is open.
  const remote = useRemoteAttempt(props.onRecheck);
  const ssh = useSshAttempt(props.onRecheck);
  const back = () => {
    // `panel` still has the value of this render: coming back from SSH gives `left` 'ssh' and
    // `panel` 'none'.
    setLeft(panel);
    setPanel('none');
  };
  if (panel === 'ssh') return <SshView attempt={ssh} onBack={back} />;
  if (panel === 'remote') return <RemoteView attempt={remote} onBack={back} />;
  // Compared with undefined, not tested for truth: an error with an empty text still leads to
  // `InstallIssue`.
  const View = props.error === undefined ? Choices : InstallIssue;
  return <View {...props} left={left} onOpen={setPanel} />;
}

/** The ways to an engine on another machine. */
function FarWays({ left, onOpen }: Pick<ViewProps, 'left' | 'onOpen'>) {
  const { t } = useI18n();
  const opener = useRef<HTMLButtonElement>(null);
  // Running once on mount is enough, since an open form replaces this view and coming back mounts
  // it anew. With `left` 'none' neither button holds the ref, so there is no button to pass on.
  useEffect(() => moveFocus(opener.current), []);
  return (
    <div className="do">
      <Button ref={left === 'ssh' ? opener : null} size="large" onClick={() => onOpen('ssh')}>
        {t('settings.connectSsh')}
      </Button>
      <Button ref={left === 'remote' ? opener : null} kind="quiet" size="large" onClick={() => onOpen('remote')}>
        {t('welcome.connectRemote')}
      </Button>
    </div>
  );
}

function Choices({ left, turnedBack, onStart, onOpen }: ViewProps) {
  const { t } = useI18n();
  const start = useRef<HTMLButtonElement>(null);
  // The focus goes to the start button only if no form was left. Effects of a parent run after
  // those of its children, so without the check on `left` this would take the focus away from the
  // button chosen in `FarWays`.
  useEffect(() => {
    if (turnedBack && left === 'none') moveFocus(start.current);
  }, [turnedBack, left]);
  // Changes only the hint about the size of the installation.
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
              <Button ref={start} kind="primary" size="large" onClick={onStart}>
                {t('welcome.getStarted')}
              </Button>
              <p className="note faint">{t(online ? 'welcome.installSizeHint' : 'welcome.offlineInstallSizeHint')}</p>
            </div>
          </section>
          <section className="card way">
            <Icon name="server" size={20} />
            <h2>{t('welcome.remoteModeTitle')}</h2>
            <p className="soft">{t('welcome.remoteModeDescription')}</p>
            <FarWays left={left} onOpen={onOpen} />
          </section>
        </div>
      </div>
      <ScreenLanguage />
    </main>
  );
}

/**
 * The report of a failed attempt. What it offers follows from the connection mode and from
 * `hopeless`.
 */
function InstallIssue(props: ViewProps) {
  const { error, detail, log, connectionMode, left, onStart, onRecheck, onSwitchToLocal, onOpen } = props;
  const { t } = useI18n();
  // An engine elsewhere that can't be reached is most often back in a moment; installing one here doesn't reach it.
  const local = connectionMode === 'local';
  // Both conditions count: in mode 'remote' this is false even if `hopeless` isn't set, and a
  // hopeless local installation gets no retry either.
  const canInstall = local && !props.hopeless;
  // Asked for in every mode, as a hook can't be skipped. The element is built once and placed in
  // one of two spots below: before the recheck in local mode, last in the row otherwise.
  const command = useManualInstallCommand(useArtifactDistribution() === 'online');
  const manual = command && <ManualInstall command={command} />;
  // It may only have been slow to answer: nobody has to sit here and ask again.
  const isMounted = useMounted();
  // The answer can arrive after the screen is gone; the check for being mounted comes after the
  // await, so that a late one doesn't trigger a recheck.
  async function goOnOnceThere(): Promise<void> {
    if ((await remoteAnswers(window.ostrelAPI)) && isMounted()) onRecheck();
  }
  usePolling(goOnOnceThere, ASK_AGAIN_MS, connectionMode === 'remote');
  // One button of the row is primary: the retry if installing can help, else the recheck. A
  // hopeless local failure thus leads with the recheck, and a remote one adds the switch to the
  // local engine.
  return (
    <main className="screen">
      <div className="column">
        <header>
          <OstrelLogo size={44} />
          <NewsHeading back={left !== 'none'}>{t('welcome.installIssueTitle')}</NewsHeading>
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
          {canInstall && (
            <Button kind="primary" size="large" onClick={onStart}>
              {t('welcome.retryInstall')}
            </Button>
          )}
          {local && manual}
          <Button kind={canInstall ? undefined : 'primary'} size="large" onClick={onRecheck}>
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
        <FarWays left={left} onOpen={onOpen} />
        {log && <InstallLog log={log} />}
      </div>
      <ScreenLanguage />
    </main>
  );
}
