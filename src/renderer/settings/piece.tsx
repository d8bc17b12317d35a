import type { ComponentProps, ReactNode } from 'react';
import { Icon, type IconName } from '../ui/index.ts';

interface PieceProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: string;
  icon?: IconName;
  badge?: ReactNode;
  note?: ReactNode;
  /** What can be done with it. */
  end?: ReactNode;
}

/** One part of a pane: what it is, how it stands, and its buttons beside that. */
export function Piece({ title, icon, badge, note, end, children, ...rest }: PieceProps) {
  return (
    <section aria-label={title} {...rest} className="card settings-piece">
      <header>
        {icon && <Icon name={icon} size={20} />}
        <div className="fill">
          <div className="ends">
            <h4>{title}</h4>
            {badge}
          </div>
          {note && <p className="note soft">{note}</p>}
        </div>
        {end && <div className="ends">{end}</div>}
      </header>
      {children}
    </section>
  );
}
