import { memo } from 'react';
import { Spinner } from '../../ui/index.ts';
import type { SidebarSessionRow } from './rows.ts';

export interface SessionRowProps {
  row: SidebarSessionRow;
  title: string;
  time?: string;
  timeIso?: string;
  timeFull?: string;
  loading: boolean;
  active: boolean;
  /** Tab stops here; the arrow keys reach every row. */
  tabStop: boolean;
  onSelect(sessionId: string, row: SidebarSessionRow): void;
}

/** One conversation. Takes its time as texts, so that a passing minute redraws only the rows whose label changes. */
export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { row, title, time, timeIso, timeFull, loading, active, tabStop, onSelect } = props;
  return (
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
          <time className="note faint" dateTime={timeIso} data-tip={timeFull}>
            {time}
          </time>
        )
      )}
    </button>
  );
});
