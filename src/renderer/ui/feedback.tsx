import type { ReactNode } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Button } from './button.tsx';
import { classes } from './classes.ts';
import { Icon, type IconName } from './icon.tsx';

export type Tone = 'info' | 'ok' | 'warn' | 'bad';

export const toneIcons: Record<Tone, IconName> = { info: 'info', ok: 'done', warn: 'alert', bad: 'failed' };

/** Turns while something runs. With a label it tells screen readers; without one, the text beside it must. */
export function Spinner({ label }: { label?: string }) {
  return label ? <span className="spinner" role="status" aria-label={label} /> : <span className="spinner" />;
}

interface BannerProps {
  tone?: Tone;
  /** Buttons that deal with it. */
  actions?: ReactNode;
  /** Scrolls into view when it appears: the control that caused it may lie far below. */
  reveal?: boolean;
  className?: string;
  children: ReactNode;
}

const scrollTo = (banner: HTMLElement | null) => void banner?.scrollIntoView({ block: 'nearest' });

/** Stays above what it concerns until it is dealt with. */
export function Banner({ tone = 'info', actions, reveal, className, children }: BannerProps) {
  return (
    <div
      ref={reveal ? scrollTo : undefined}
      className={classes('banner', tone, className)}
      role={tone === 'bad' ? 'alert' : 'status'}
    >
      <Icon name={toneIcons[tone]} />
      <div className="fill">{children}</div>
      {actions}
    </div>
  );
}

interface EmptyProps {
  icon: IconName;
  title: string;
  children?: ReactNode;
}

/** Nothing there: what is missing, why, and one button. */
export function Empty({ icon, title, children }: EmptyProps) {
  return (
    <div className="empty">
      <Icon name={icon} size={28} />
      <strong>{title}</strong>
      {children}
    </div>
  );
}

/** A word on a thing's state. A tone only for what is not as expected. */
export function Badge({ tone, children }: { tone?: Exclude<Tone, 'info'> | 'accent'; children: ReactNode }) {
  return <span className={classes('badge', tone)}>{children}</span>;
}

interface ProgressProps {
  label: string;
  value: number;
  max?: number;
  /** For how full something is; the figure then stands beside it. */
  tone?: Exclude<Tone, 'info'>;
}

export function Progress({ label, value, max = 100, tone }: ProgressProps) {
  return <progress className={classes('progress', tone)} aria-label={label} value={value} max={max} />;
}

/** The shape of a list whose rows are still being read. */
export function Skeleton({ rows = 4 }: { rows?: number }) {
  const { t } = useI18n();
  return (
    <div className="list awaited" role="status" aria-label={t('common.loadingShort')}>
      {[...Array(rows).keys()].map((row) => (
        <div key={row} className="row still">
          <span className="skeleton" />
        </div>
      ))}
    </div>
  );
}

/** Says in the content's place that it couldn't be read, and offers another try. */
export function LoadFailure({ onRetry, children }: { onRetry(): void; children: ReactNode }) {
  const { t } = useI18n();
  return (
    <Banner
      tone="bad"
      actions={
        <Button size="small" onClick={() => onRetry()}>
          {t('common.retry')}
        </Button>
      }
    >
      {children}
    </Banner>
  );
}
