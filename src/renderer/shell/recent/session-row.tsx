import { memo } from 'react';
import { sessionActivityTime } from '../../../shared/history/sessions.ts';
import { getLocale } from '../../i18n/index.ts';
import { Spinner } from '../../ui/index.ts';
import type { SidebarSessionRow } from './rows.ts';
import { fullTime } from './time.ts';

export interface SessionRowProps {
  row: SidebarSessionRow;
  title: string;
  time?: string;
  loading: boolean;
  active: boolean;
  /** Tab stops here; the arrow keys reach every row. */
  tabStop: boolean;
  onSelect(sessionId: string, row: SidebarSessionRow): void;
}

/** One conversation. Takes its time as a text, so that a passing minute redraws only the rows whose label changes. */
export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { row, title, time, loading, active, tabStop, onSelect } = props;
  const seconds = sessionActivityTime(row);
  return (
    <li>
      <button
        type="button"
        className="row session"
        data-tip={title}
        aria-current={active || undefined}
        tabIndex={tabStop ? 0 : -1}
        onClick={() => onSelect(row.id, row)}
      >
        <span className="fill cut" dir="auto">
          {title}
        </span>
        {loading ? (
          <Spinner />
        ) : (
          time && (
            <time
              className="note faint"
              dateTime={new Date(seconds * 1000).toISOString()}
              data-tip={fullTime(seconds, getLocale())}
            >
              {time}
            </time>
          )
        )}
      </button>
    </li>
  );
});
