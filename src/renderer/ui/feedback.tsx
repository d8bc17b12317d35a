import type { ReactNode } from 'react';
import { classes } from './classes.ts';
import { Icon, type IconName } from './icon.tsx';

export type Tone = 'info' | 'ok' | 'warn' | 'bad';

export const toneIcons: Record<Tone, IconName> = { info: 'info', ok: 'done', warn: 'alert', bad: 'failed' };

/** Turns while something runs. With a label it tells screen readers; without one, the text beside it must. */
export function Spinner({ label }: { label?: string }) {
  return label ? <span className="spinner" role="status" aria-label={label} /> : <span className="spinner" />;
}

export interface BannerProps {
  tone?: Tone;
  /** Buttons that deal with it. */
  actions?: ReactNode;
  className?: string;
  children: ReactNode;
}

/** Stays above what it concerns until it is dealt with. */
export function Banner({ tone = 'info', actions, className, children }: BannerProps) {
  return (
    <div className={classes('banner', tone, className)} role={tone === 'bad' ? 'alert' : 'status'}>
      <Icon name={toneIcons[tone]} />
      <div className="fill">{children}</div>
      {actions}
    </div>
  );
}

export interface EmptyProps {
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
