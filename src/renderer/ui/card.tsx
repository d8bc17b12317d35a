import type { ReactNode } from 'react';
import { classes } from './classes.ts';
import { Icon, type IconName } from './icon.tsx';

interface CardProps {
  title: ReactNode;
  icon?: IconName;
  /** Badges and buttons at the end of the title's line. */
  end?: ReactNode;
  /** Makes the whole card a button; those in `end` stay their own. */
  onOpen?(): void;
  className?: string;
  children?: ReactNode;
}

/** One of several things that people compare or start from. They stand in a `.cards`. */
export function Card({ title, icon, end, onOpen, className, children }: CardProps) {
  return (
    <article className={classes('card titled', className)}>
      <header>
        {icon && <Icon name={icon} />}
        <h3 className="fill">
          {onOpen ? (
            <button type="button" className="hit" onClick={onOpen}>
              {title}
            </button>
          ) : (
            title
          )}
        </h3>
        {end && <span className="ends">{end}</span>}
      </header>
      {children}
    </article>
  );
}

/** Properties of one thing, each beside its name. Those without a value are left out. */
export function Facts({ facts }: { facts: readonly (readonly [name: string, value: ReactNode])[] }) {
  return (
    <dl className="facts">
      {facts
        .filter(([, value]) => value || value === 0)
        .map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
    </dl>
  );
}
