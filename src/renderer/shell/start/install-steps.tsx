/*
 * Draws an installation's steps as a progress bar, a list and a status line for screen readers,
 * all from the state handed in. The times are taken here, not reported: each render notes when a
 * step was first seen as begun, in a ref that outlives the render. A finished step's time is the
 * next step's beginning minus its own, which `duration` puts into words.
 */
import { useRef } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useArtifactDistribution } from '../../settings/index.ts';
import { Icon, Spinner } from '../../ui/index.ts';
import { type InstallState, installSteps } from './install-state.ts';

/** All steps from the start: those behind with their time, the present one with its latest line. */
export function InstallSteps({ state, done }: { state: InstallState; done: boolean }) {
  const { t, locale } = useI18n();
  const beganAt = useRef<number[]>([]);
  const steps = installSteps(useArtifactDistribution() === 'online');
  // Counts from 1. A step that isn't in the list gives -1, raised to 0, so the first row is the
  // present one. When done it is one past the end: with 7 steps it is 8, and all rows are behind.
  const present = (done ? steps.length : Math.max(0, steps.indexOf(state.step))) + 1;
  const times = beganAt.current;
  // `??=` keeps the first time on later renders. Steps jumped over between two renders get almost
  // the same time, so they show none. The slot past the end, filled when done, closes the last
  // step.
  for (let step = 1; step <= present; step++) times[step] ??= Date.now();

  return (
    <>
      <progress
        className="progress"
        value={present - 1}
        max={steps.length}
        aria-label={t('install.installingOstrel')}
      />
      <ol className="list plan">
        {steps.map((name, index) => {
          const [step, title] = [index + 1, t(`install.steps.${name}`)];
          if (step > present) {
            return (
              <li key={step} className="row still later">
                <span className="circle" />
                <span className="fill">{title}</span>
              </li>
            );
          }
          if (step === present) {
            return (
              <li key={step} className="row still now" aria-current="step">
                <Spinner />
                <span className="fill">
                  {title}
                  <span className="note faint cut detail">{state.line || '\u00a0'}</span>
                </span>
              </li>
            );
          }
          return (
            <li key={step} className="row still">
              <Icon name="check" className="ok" />
              <span className="fill">{title}</span>
              <span className="note faint num">{duration((times[step + 1] ?? 0) - (times[step] ?? 0), locale)}</span>
            </li>
          );
        })}
      </ol>
      <p className="hide" role="status">
        {done
          ? t('install.installationComplete')
          : t('install.stepLabel', { step: present, total: steps.length, title: t(`install.steps.${state.step}`) })}
      </p>
    </>
  );
}

/** "12 sec" or "1 min 12 sec", in the user's language; nothing for steps that took no time. */
export function duration(ms: number, locale: string): string {
  // Rounded before it is split, so that 59,600 ms becomes 60 and reads "1 min", not "60 sec".
  const seconds = Math.round(ms / 1000);
  if (seconds < 1) return '';
  const say = (value: number, unit: string) =>
    new Intl.NumberFormat(locale, { style: 'unit', unit, unitDisplay: 'short' }).format(value);
  const minutes = Math.floor(seconds / 60);
  return [minutes && say(minutes, 'minute'), seconds % 60 && say(seconds % 60, 'second')].filter(Boolean).join(' ');
}
