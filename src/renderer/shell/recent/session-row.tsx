import { memo } from 'react';
import { sessionActivityTime } from '../../../shared/history/sessions.ts';
import { MARK_WORDS, type Mark, MarkSign } from '../../chat/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { formatMoment } from '../../moment.ts';
import { ManagedRow, type SessionManagementController } from '../../sessions/index.ts';
import type { SidebarSessionRow } from './rows.ts';

interface SessionRowProps {
  management: SessionManagementController;
  row: SidebarSessionRow;
  time?: string;
  mark: Mark | undefined;
  active: boolean;
  /** Tab stops here; the arrow keys reach every row. */
  tabStop: boolean;
  onSelect(sessionId: string, row: SidebarSessionRow): void;
}

/** One conversation. Takes its time as a text, so that a passing minute redraws only the rows whose label changes. */
export const SessionRow = memo(function SessionRow({ row, time, mark, onSelect, ...props }: SessionRowProps) {
  const { t, locale } = useI18n();
  const { id, contextFolder } = row;
  const seconds = sessionActivityTime(row);
  const title = row.title || t('sessions.newConversation');
  const label = time && (
    <time className="note faint" dateTime={new Date(seconds * 1000).toISOString()}>
      {time}
    </time>
  );
  return (
    <ManagedRow
      {...props}
      origin="sidebar"
      id={id}
      className="session"
      name={title}
      title={
        <>
          <span className="cut" dir="auto">
            {title}
          </span>
          {mark && <span className="hide"> · {t(MARK_WORDS[mark])}</span>}
        </>
      }
      // The time gives way to the menu's button when it is pointed at, so the row's hint tells it.
      tip={time ? `${title} · ${formatMoment(seconds * 1000, locale)}` : title}
      time={mark ? <MarkSign mark={mark} /> : label}
      menuLabel={t('navigation.sessionMenu.options')}
      onOpen={() => onSelect(id, row)}
      onMenu={(place) => {
        const list = place.opener.closest<HTMLElement>('.scroll');
        void props.management.openAt({ id, title: row.title, contextFolder, place, list, origin: 'sidebar' });
      }}
    />
  );
});
