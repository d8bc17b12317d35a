/*
 * Draws one conversation, either as a row that opens and has a menu or, in the selection mode, as
 * a label around a check. `SessionCard` and `SearchHit` prepare the contents for the list and the
 * search, and `Row` chooses the shape by whether `selected` is given. Ticks go to `history`, while
 * the menu goes to its management with the state as it is when the menu opens.
 */
import { memo, type ReactNode } from 'react';
import { withoutMarkdown } from '../../../shared/markdown.ts';
import { useI18n } from '../../i18n/index.ts';
import { Check, classes, Icon, type MenuPlace } from '../../ui/index.ts';
import { ManagedRow } from '../management/managed-row.tsx';
import type { History } from './history.ts';
import type { Hit } from './reads.ts';
import { sourceLabel } from './sources.ts';
import { formatTime } from './times.ts';

/** Plain values only, so that a row is drawn again only when it looks different. */
export interface RowProps {
  history: History;
  id: string;
  active: boolean;
  tabStop: boolean;
  /** Absent outside the selection mode. */
  selected?: boolean;
  /** Absent while it isn't verified. */
  ownerKind?: 'chat' | 'project';
  ownerLabel: string;
  onOpen(id: string): void;
}

interface RowContent {
  /**
   * `name` is the plain text, while `title` is what is drawn and may contain marks.
   */
  name: string;
  title: ReactNode;
  details?: ReactNode;
  tip?: string;
  time: string;
  className?: string;
  children?: ReactNode;
}

function openMenu(history: History, id: string, place: MenuPlace): void {
  // Read on opening instead of passed as props, so that a change of state doesn't redraw rows that
  // look the same.
  const { rows, hits, ownership, upgradeRequired } = history.get();
  // A hit may lie beyond the pages loaded so far, hence the second look among the hits for its
  // title. In the request below, null folders mean not verified, whereas an empty list means a
  // chat.
  const row = rows.find((it) => it.id === id);
  void history.management.openAt({
    id,
    title: (row ?? hits.find((it) => it.id === id))?.title ?? '',
    deletionFolders: ownership.get(id)?.projectFolders ?? null,
    deletionUpgradeRequired: upgradeRequired,
    onDeletionScopeChanged: history.reconcileDeletionScope,
    place,
    origin: 'history',
    list: place.opener.closest('.found'),
  });
}

function Row({
  history,
  id,
  selected,
  ownerKind,
  onOpen,
  name,
  title,
  time,
  children,
  ...props
}: RowProps & RowContent) {
  const { t } = useI18n();
  const when = <time className="note faint num">{time}</time>;
  // Tests for undefined, because false is a row that can be ticked but isn't.
  if (selected === undefined) {
    return (
      <ManagedRow
        {...props}
        management={history.management}
        origin="history"
        id={id}
        name={name}
        title={title}
        time={when}
        menuLabel={t('navigation.management')}
        onOpen={() => onOpen(id)}
        onMenu={(place) => openMenu(history, id, place)}
      >
        {children}
      </ManagedRow>
    );
  }
  // The check is disabled without an `ownerKind`, in keeping with `withToggled`, which refuses
  // rows of unknown owner. A click covers the mouse and the space bar; Enter does nothing to a
  // checkbox by itself and so has its own handler. The description points at the title, as the
  // label of the check is the same for all rows.
  return (
    <li>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the check is its control. */}
      <label className={classes('row', props.className)}>
        <Check
          aria-label={t('sessions.selectSession')}
          aria-describedby={`history-${id}`}
          checked={selected}
          disabled={!ownerKind}
          tabIndex={props.tabStop ? 0 : -1}
          onChange={() => {}} // only the click knows of the Shift key
          onClick={({ shiftKey }) => history.toggleSessionSelected(id, shiftKey)}
          onKeyDown={({ key, shiftKey }) => key === 'Enter' && history.toggleSessionSelected(id, shiftKey)}
        />
        <span className="fill" id={`history-${id}`}>
          {title}
          {props.details}
        </span>
        {children}
        <span className="when">{when}</span>
      </label>
    </li>
  );
}

/** A conversation of the list: owner and time stand in columns. */
export const SessionCard = memo(function SessionCard({ title, ...props }: RowProps & { title: string; time: string }) {
  // The direction follows the text, so that a right-to-left title is cut at its own end.
  const shown = (
    <span className="cut" dir="auto">
      {title}
    </span>
  );
  return (
    <Row {...props} name={title} title={shown} tip={title}>
      <span className="of">
        {props.ownerKind && <Icon name={props.ownerKind === 'project' ? 'folder' : 'chat'} size={14} />}
        <span className="cut">{props.ownerLabel}</span>
      </span>
    </Row>
  );
});

/** A search result explains itself: the words found, where the chat came from, how long it is. */
export function SearchHit({ hit, ...props }: RowProps & { hit: Hit }) {
  const { t, locale } = useI18n();
  const snippet = withoutMarkdown(hit.snippet);
  // The search puts << and >> around the words found: "fix the <<bug>>" becomes "fix the bug". If
  // that equals the title, the match lies in the title itself, which is then highlighted, and the
  // snippet isn't repeated below.
  const plain = snippet.replace(/<<|>>/g, '');
  const isTitleFound = plain === hit.title;
  const count = `${hit.messageCount} ${t(hit.messageCount === 1 ? 'sessions.messageSingular' : 'sessions.messages')}`;
  // Of a model such as "group/name" the part after the last slash is shown; one without a slash
  // stays whole.
  const tags = [props.ownerLabel, t(sourceLabel(hit)), count, hit.model.split('/').at(-1)];
  // Without a title the snippet serves as the name, and without either the last six characters of
  // the id tell such hits apart.
  const name = hit.title || plain || `${t('sessions.title')} ${hit.id.slice(-6)}`;
  const title = (
    <span className="cut" dir="auto">
      {name === plain ? highlightSnippet(snippet) : name}
    </span>
  );
  const details = (
    <>
      {hit.title && snippet && !isTitleFound && (
        <span className="note soft snippet" dir="auto">
          {highlightSnippet(snippet)}
        </span>
      )}
      <span className="note faint cut">{tags.filter(Boolean).join(' · ')}</span>
    </>
  );
  return (
    <Row
      {...props}
      className="result"
      name={name}
      title={title}
      details={details}
      time={formatTime(hit.startedAt, undefined, locale)}
    />
  );
}

/**
 * Splitting by a pattern with a group keeps what the group caught at the odd places: "a <<b>> c"
 * gives "a ", "b", " c", and index 1 is marked. A text that starts with a match gets an empty
 * first piece, so the count still holds.
 */
const highlightSnippet = (snippet: string): ReactNode[] =>
  // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a text have nothing but their order.
  snippet.split(/<<(.*?)>>/).map((piece, index) => (index % 2 === 1 ? <mark key={index}>{piece}</mark> : piece));
