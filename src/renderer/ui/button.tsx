import type { ComponentProps } from 'react';
import { classes } from './classes.ts';
import { Icon, type IconName } from './icon.tsx';

export interface ButtonProps extends ComponentProps<'button'> {
  /** One "primary" in view; "quiet" for all that need not be noticed. */
  kind?: 'primary' | 'danger' | 'quiet';
  size?: 'small' | 'large';
  icon?: IconName;
  /** Its action is under way: it turns, keeps the focus and takes no press. */
  busy?: boolean;
}

export function Button({ kind, size, icon, busy, className, children, onClick, ...rest }: ButtonProps) {
  return (
    <button
      type="button"
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      {...rest}
      className={classes('btn', kind, size, className)}
    >
      {busy ? <span className="spinner" /> : icon && <Icon name={icon} />}
      {children}
    </button>
  );
}

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  icon: IconName;
  /** What the button does: its name for screen readers, and its hint for all others. */
  label: string;
  /** Says more than the name does. */
  hint?: string;
  kind?: 'primary';
}

export function IconButton({ icon, label, hint, kind, className, ...rest }: IconButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      data-tip={hint ?? label}
      {...rest}
      className={classes('icon-btn', kind, className)}
    >
      <Icon name={icon} />
    </button>
  );
}
