import { useRef } from 'react';
import type { InstallProgress } from '../../../bridge/channels/install.ts';
import { useI18n } from '../../i18n/index.ts';
import { Icon, Spinner } from '../../ui/index.ts';

const STEPS = 7;

/** All steps from the start: those behind with their time, the present one with its latest line. */
export function InstallSteps({ progress, done }: { progress: InstallProgress | null; done: boolean }) {
  const { t, locale } = useI18n();
  const beganAt = useRef<number[]>([]);
  const present = done ? STEPS + 1 : Math.max(1, progress?.step ?? 1);
  const times = beganAt.current;
  for (let step = 1; step <= present; step++) times[step] ??= Date.now();

  return (
    <>
      <progress className="progress" value={present - 1} max={STEPS} aria-label={t('install.installingOstrel')} />
      <ol className="list plan">
        {Array.from({ length: STEPS }, (_, index) => index + 1).map((step) => {
          const title = t(`install.steps.${step}`);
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
                  <span className="note faint cut detail">
                    {lastLine(progress?.detail) ?? t('install.startingInstall')}
                  </span>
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
          : t('install.stepLabel', { step: present, total: STEPS, title: t(`install.steps.${present}`) })}
      </p>
    </>
  );
}

/** The installer also writes a heading for each step; the row has one already, and only keeps the line's room. */
function lastLine(detail: string | undefined): string | undefined {
  return detail && /^==\s*\d+\/\d+/.test(detail) ? '\u00a0' : detail;
}

/** "12 sec" or "1 min 12 sec", in the user's language; nothing for steps that took no time. */
export function duration(ms: number, locale: string): string {
  const seconds = Math.round(ms / 1000);
  if (seconds < 1) return '';
  const say = (value: number, unit: string) =>
    new Intl.NumberFormat(locale, { style: 'unit', unit, unitDisplay: 'short' }).format(value);
  const minutes = Math.floor(seconds / 60);
  return [minutes && say(minutes, 'minute'), seconds % 60 && say(seconds % 60, 'second')].filter(Boolean).join(' ');
}
