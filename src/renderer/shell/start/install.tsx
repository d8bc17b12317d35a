import { useEffect, useRef, useState } from 'react';
import type { InstallProgress } from '../../../bridge/channels/install.ts';
import { useI18n } from '../../i18n/index.ts';
import { refusalOf } from '../../refusal.ts';
import { Button } from '../../ui/index.ts';
import { type InstallFailure, installFailure } from './install-failure.ts';
import { InstallLog } from './install-log.tsx';
import { InstallSteps } from './install-steps.tsx';

export interface InstallProps {
  onComplete(): void;
  onFailed(failure: InstallFailure): void;
  onCancel(): void;
}

const titles = {
  asking: 'install.confirmTitle',
  running: 'install.installingOstrel',
  done: 'install.installationComplete',
};

/** Says where the engine will go, then shows how it gets there. A run can't be stopped, so "Cancel" ends with its start. */
export function Install({ onComplete, onFailed, onCancel }: InstallProps) {
  const { t } = useI18n();
  const [state, setState] = useState<'asking' | 'running' | 'done'>('asking');
  const [target, setTarget] = useState<string>();
  const [progress, setProgress] = useState<InstallProgress | null>(null);
  const heading = useRef<HTMLHeadingElement>(null);
  const log = useRef('');

  useEffect(() => {
    window.ostrelAPI
      .inspectInstallTarget()
      .then((found) => setTarget(found?.repoPath))
      .catch(() => {}); // The run itself says what is wrong with the folder.
    return window.ostrelAPI.onInstallProgress((report) => {
      log.current = report.log;
      // A notice beside the steps leaves the present one where it is.
      setProgress((before) => ({ ...report, step: report.step || (before?.step ?? 1) }));
    });
  }, []);

  async function run() {
    setState('running');
    heading.current?.focus();
    try {
      const reply = await window.ostrelAPI.startInstall();
      if (!reply.success) return onFailed(installFailure(reply.error, log.current));
      setState('done');
      onComplete();
    } catch (error) {
      onFailed(installFailure(refusalOf(error), log.current));
    }
  }

  return (
    <main className="screen">
      <div className="column">
        <header>
          <h1 ref={heading} tabIndex={-1}>
            {t(titles[state])}
          </h1>
          {state === 'running' && <p className="read">{t('install.keepWorking')}</p>}
          {state === 'done' && <p className="read">{t('install.opening')}</p>}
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
