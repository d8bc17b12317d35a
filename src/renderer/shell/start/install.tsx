/*
 * Leads through one installation: it asks, runs and reports, and leaves what follows to its
 * callbacks. On mount it looks at the target folder and subscribes to progress, so the
 * subscription stands before `run` can be started. Progress is folded into a ref and copied to the
 * state, which feeds the steps, notices and log. `run` moves the phase on and ends in either
 * `onComplete` or `onFailed`.
 */
import { useEffect, useRef, useState } from 'react';
import type { InstallTarget, RunOutcome } from '../../../bridge/channels/install.ts';
import { isRunFailureCode } from '../../../shared/engine/update.ts';
import { joined, useI18n } from '../../i18n/index.ts';
import { refusalOf } from '../../refusal.ts';
import { Banner, Button, toast } from '../../ui/index.ts';
import { ExistingInstallationSet, useExistingInstallation } from './existing-installation.tsx';
import { type InstallFailure, installFailure } from './install-failure.ts';
import { InstallLog } from './install-log.tsx';
import { NOT_BEGUN, withProgress } from './install-state.ts';
import { InstallSteps } from './install-steps.tsx';
import { QuitQuestion } from './quit-question.tsx';

interface InstallProps {
  /** For a repair: may still refuse when the user has confirmed. */
  onBeforeConfirm?(target: InstallTarget | undefined): Promise<boolean>;
  /**
   * Called once the check before it, if there is one, has agreed, and before the installation is
   * requested.
   */
  onConfirmed?(): void;
  onComplete(): void;
  onFailed(failure: InstallFailure): void;
  onCancel(): void;
}

/**
 * The keys are also the type of the phase. `checking` shares its title with `asking`, so the
 * heading doesn't change while the check runs.
 */
const TITLES = {
  asking: 'install.confirmTitle',
  checking: 'install.confirmTitle',
  running: 'install.installingOstrel',
  done: 'install.installationComplete',
};
const WHAT_HAPPENS = {
  fresh: 'install.confirmFresh',
  update: 'install.confirmUpdate',
  replace: 'install.confirmReplace',
};

/** Says where the engine will go and what becomes of what is there, then shows how it gets there. */
export function Install({ onBeforeConfirm, onConfirmed, onComplete, onFailed, onCancel }: InstallProps) {
  const { t } = useI18n();
  // Goes from asking to running to done, with `checking` between only if there is an
  // `onBeforeConfirm`. A refusal there leads back to `asking`; a failed run stays at `running` and
  // is handed to `onFailed`.
  const [phase, setPhase] = useState<keyof typeof TITLES>('asking');
  const [target, setTarget] = useState<InstallTarget>();
  const [hasLooked, setHasLooked] = useState(false);
  const [state, setState] = useState(NOT_BEGUN);
  // `run` and the progress listener keep the `state` of the render that made them. The ref gives
  // both the newest one, so reports build on each other and a failure gets the whole log so far.
  const latest = useRef(state);
  const heading = useRef<HTMLHeadingElement>(null);
  const existing = useExistingInstallation();

  useEffect(() => {
    // A failed look is swallowed by the first `then`, so the second still runs and the question
    // appears, only without a path.
    window.ostrelAPI
      .inspectInstallTarget()
      .then(setTarget, () => {}) // The run itself says what is wrong with the folder.
      .then(() => setHasLooked(true));
    // What the subscription returns is handed to React as the effect's cleanup, so listening ends
    // with the component.
    return window.ostrelAPI.onInstallProgress((progress) => {
      latest.current = withProgress(latest.current, progress);
      setState(latest.current);
    });
  }, []);

  async function run() {
    if (onBeforeConfirm) {
      setPhase('checking');
      if (!(await onBeforeConfirm(target))) return setPhase('asking');
    }
    onConfirmed?.();
    setPhase('running');
    // The pressed button goes away with the question, and the focus would be lost with it. The
    // heading can take it because of its `tabIndex` of -1.
    heading.current?.focus();
    // A rejected request is turned into a failed outcome, so both kinds of failure take the same
    // way below.
    const outcome = await window.ostrelAPI.startInstall().catch(refused);
    if (!outcome.success) return onFailed(installFailure(outcome, latest.current.log));
    if (outcome.keptAt) toast(t('install.keptAt', { path: outcome.keptAt }), { durationMs: null });
    setPhase('done');
    onComplete();
  }

  function body() {
    if (existing.outcome === 'adopted') return <ExistingInstallationSet />;
    // `QuitQuestion` is mounted for `running` alone; once done, closing the window is no longer
    // held up by it.
    if (phase === 'running' || phase === 'done') {
      return (
        <>
          <InstallSteps state={state} done={phase === 'done'} />
          {state.notices.map((notice) => (
            <Banner key={notice} tone="warn">
              {t(`install.notices.${notice}`)}
            </Banner>
          ))}
          <InstallLog log={state.log} />
          {phase === 'running' && <QuitQuestion />}
        </>
      );
    }
    // The texts would push the buttons down as they come, from under a pointer that just presses.
    if (!hasLooked) return null;
    // Without a target the path line keeps its height with a no-break space, and the installation
    // can still be started.
    return (
      <>
        <div className="target">
          <p className="soft">{t('install.confirmLocationLabel')}</p>
          <p className="code">{target?.repoPath ?? '\u00a0'}</p>
        </div>
        <p className="soft">
          {target &&
            joined(t(WHAT_HAPPENS[target.state]), target.state === 'fresh' && t('install.confirmNotInherited'))}
        </p>
        {existing.outcome === 'invalid' && (
          <Banner tone="bad">{joined(t('install.useExistingInvalid'), t('install.useExistingHint'))}</Banner>
        )}
        <div className="do">
          <Button kind="primary" autoFocus busy={phase === 'checking'} onClick={run}>
            {t('install.confirmInstallBtn')}
          </Button>
          <Button data-tip={t('install.useExistingHint')} onClick={existing.choose}>
            {t('install.useExistingBtn')}
          </Button>
          <Button kind="quiet" onClick={onCancel}>
            {t('common.cancel')}
          </Button>
        </div>
      </>
    );
  }

  return (
    <div className="column">
      <header>
        <h1 ref={heading} tabIndex={-1}>
          {t(TITLES[phase])}
        </h1>
        {phase === 'running' && <p className="read">{t('install.keepWorking')}</p>}
        {phase === 'done' && <p className="read">{t('install.opening')}</p>}
      </header>
      {body()}
    </div>
  );
}

/** The request never reached the installation. */
function refused(error: unknown): RunOutcome {
  // A known failure code is passed on as the error itself; anything else becomes `unexpected`,
  // with the code as its reason.
  const code = refusalOf(error);
  return isRunFailureCode(code)
    ? { success: false, error: code }
    : { success: false, error: 'unexpected', reason: code };
}
