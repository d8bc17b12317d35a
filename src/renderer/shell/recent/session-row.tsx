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
  onSelect(sessionId: string, row: SidebarSessionRow): void;
}

/** One conversation. Takes its time as texts, so that a passing minute redraws only the rows whose label changes. */
export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { row, title, time, timeIso, timeFull, loading, active, onSelect } = props;
  return (
    <button
      type="button"
      className="row session"
      title={title}
      aria-current={active || undefined}
      onClick={() => onSelect(row.id, row)}
    >
      <span className="fill cut">
        <bdi>{title}</bdi>
      </span>
      {loading ? (
        <Spinner />
      ) : (
        time && (
          <time className="note faint" dateTime={timeIso} title={timeFull}>
            {time}
          </time>
        )
      )}
    </button>
  );
});
