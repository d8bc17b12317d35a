import { useEffect, useRef, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Button } from '../../ui/index.ts';
import { InstallLog } from './install-log.tsx';
import { InstallSteps } from './install-steps.tsx';

/** One report of the running installer. */
export interface InstallProgress {
  /** 1 to `totalSteps`; 0 for a notice beside the steps. */
  step: number;
  totalSteps: number;
  title: string;
  /** The line just written. */
  detail: string;
  log: string;
}

export interface InstallProps {
  onComplete(): void;
  onFailed(error: string): void;
  onCancel(): void;
}

/** Says where the engine will go, then shows how it gets there. A run can't be stopped, so "Cancel" ends with its start. */
export function Install({ onComplete, onFailed, onCancel }: InstallProps) {
  const { t } = useI18n();
  const [state, setState] = useState<'asking' | 'running' | 'done'>('asking');
  const [target, setTarget] = useState<string>();
  const [progress, setProgress] = useState<InstallProgress | null>(null);
  const heading = useRef<HTMLHeadingElement>(null);

  useEffect(() => {
    window.ostrelAPI
      .inspectInstallTarget()
      .then((found) => setTarget(found?.repoPath))
      .catch(() => {}); // The run itself says what is wrong with the folder.
    return window.ostrelAPI.onInstallProgress((report) => setProgress(report as InstallProgress));
  }, []);

  async function run() {
    setState('running');
    heading.current?.focus();
    try {
      const reply = await window.ostrelAPI.startInstall();
      if (!reply.success) return onFailed(reply.error || t('install.installationFailedHint'));
      setState('done');
      onComplete();
    } catch (error) {
      console.error('The installation could not be started:', error);
      onFailed(t('install.installationFailedHint'));
    }
  }

  return (
    <main className="screen">
      <div className="column">
        <header>
          <h1 ref={heading} tabIndex={-1}>
            {t(state === 'asking' ? 'install.confirmTitle' : 'install.installingOstrel')}
          </h1>
          {state === 'running' && <p className="read">{t('install.keepWorking')}</p>}
          {state === 'done' && <p className="read">{t('install.installationComplete')}</p>}
        </header>
        {state === 'asking' ? (
          <>
            <div className="target">
              <p className="soft">{t('install.confirmLocationLabel')}</p>
              <p className="code">{target ?? ' '}</p>
            </div>
            <p className="soft">{t('install.confirmNotInherited')}</p>
            <div className="do">
              <Button kind="primary" size="large" autoFocus onClick={run}>
                {t('install.confirmInstallBtn')}
              </Button>
              <Button kind="quiet" size="large" onClick={onCancel}>
                {t('common.cancel')}
              </Button>
            </div>
          </>
        ) : (
          <>
            <InstallSteps progress={progress} done={state === 'done'} />
            <InstallLog log={progress?.log ?? ''} />
          </>
        )}
      </div>
    </main>
  );
}
