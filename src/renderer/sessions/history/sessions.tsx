/*
 * Shows the stored chats in a modal with search, filters, selection and deletion. The outer
 * component makes one history store for each session management controller and tells it when the
 * dialog is visible; the inner one draws from that store and sends what the user does back to it.
 * Keyboard handling works on the rendered rows through a selector, so focusing or opening one
 * needs it in the document. Two things outlast a render without causing one: the scroll place,
 * kept on the history, and an Enter that waits for a running search.
 */
import { type KeyboardEvent, useCallback, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import type { CachedSession } from '../../../shared/history/sessions.ts';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import {
  AppModal,
  AppModalTitle,
  Banner,
  Button,
  IconButton,
  moveFocus,
  SearchInput,
  walkWithArrows,
} from '../../ui/index.ts';
import { onWindowEvent } from '../../window-events.ts';
import { ManagedDeletion } from '../management/managed-deletion.tsx';
import { SessionOverlay } from '../management/overlay.tsx';
import { useSessionManagement } from '../management/provider.tsx';
import { projectLabels } from '../project-labels.ts';
import { Filters, SelectionBar } from './controls.tsx';
import { Found } from './found.tsx';
import { createHistory, type History } from './history.ts';
import { describeSelection } from './selection.ts';
import { isSearching } from './state.ts';
import './history.css';

export const HISTORY_DIALOG_ID = 'sessions-search-dialog';
/**
 * What the arrow keys step through: the button that opens a row, or a check that can be ticked. A
 * disabled check is left out because it can't take the focus.
 */
const ROWS = '.hit, .check:enabled';

/**
 * What a row or hit already tells about the chat to resume. Each part may be missing, and the
 * whole is undefined when the id is in neither list.
 */
type Known = Partial<Pick<CachedSession, 'startedAt' | 'contextFolder' | 'source'>> & { title?: string | null };

export interface SessionsProps {
  visible: boolean;
  currentSessionId: string | null;
  /** Whose chats these are, where there are several profiles. */
  owner?: string;
  onResumeSession(id: string, known?: Known): void;
  onNewChat(): void;
  onClose(): void;
}

/** All chats of the active profile, as a dialog. Rows, filters, query and place stay while it is closed. */
export function Sessions(props: SessionsProps) {
  const management = useSessionManagement();
  // Another controller means another owner, so the rows, query and selection start afresh. Without
  // a controller there is no history, and the dialog stays empty.
  const history = useMemo(() => management && createHistory(management), [management]);
  // What show returns serves as the effect's cleanup, which runs when the dialog is hidden or the
  // history is replaced.
  useEffect(() => (props.visible ? history?.show() : undefined), [history, props.visible]);
  return (
    <AppModal
      open={props.visible}
      onOpenChange={props.onClose}
      id={HISTORY_DIALOG_ID}
      labelledBy={`${HISTORY_DIALOG_ID}-name`}
      className="history"
    >
      {history && <Content {...props} history={history} />}
    </AppModal>
  );
}

function Content({
  history,
  currentSessionId,
  owner,
  onResumeSession,
  onNewChat,
  onClose,
}: SessionsProps & { history: History }) {
  const { t } = useI18n();
  const state = useStore(history);
  const { management } = history;
  const { source, ownership, selection, deletion } = state;
  const found = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  // Follows the identity of the ownership map: one changed in place, instead of replaced, would
  // leave old labels here.
  const projects = useMemo(
    () => projectLabels([...ownership.values()].flatMap((owner) => owner.projectFolders)),
    [ownership],
  );
  const open = useCallback(
    (id: string) => {
      // Read from the store at the moment of opening, so this callback needn't change with every
      // new row. Rows come before hits, so a chat in both is passed on as its row.
      const { rows, hits } = history.get();
      onResumeSession(
        id,
        [...rows, ...hits].find((row) => row.id === id),
      );
    },
    [history, onResumeSession],
  );

  // A layout effect restores the place before the browser paints, and its cleanup reads it while
  // the list is still in the document. A removed element reports 0, which would lose the place.
  useLayoutEffect(() => {
    const list = found.current;
    if (!list) return;
    list.scrollTop = history.place;
    return () => {
      history.place = list.scrollTop;
    };
  }, [history]);

  useEffect(() => {
    function searchAgain() {
      const input = field.current;
      if (!input?.closest('.dialog')?.contains(document.activeElement)) return; // A question stands over it.
      input.focus();
      // With the old query selected, typing replaces it at once.
      input.select();
    }
    return onWindowEvent('conversations:search-again', searchAgain);
  }, []);

  function closeDeletion() {
    // The rendered state is from before this call, so the check below asks the store for the
    // selection again.
    history.closeDeletion();
    // With nothing selected any more, the button that asked is disabled and can't take the focus back.
    if (!history.get().selection?.size) requestAnimationFrame(() => moveFocus(field.current));
  }

  // Set when Enter comes before the search has ended. The effect below uses it up once, and
  // further typing withdraws it. It is a ref because nothing drawn depends on it.
  const opensFirst = useRef(false);
  const isFinding = state.search === 'loading';
  // Runs after the render that ends the loading, so the new hits are already in the document. A
  // failed search ends the wait too, and where there is no hit nothing opens.
  useEffect(() => {
    if (isFinding || !opensFirst.current) return;
    opensFirst.current = false;
    found.current?.querySelector<HTMLElement>('.hit')?.click();
  }, [isFinding]);

  /** The arrow leads to what was found, and Enter opens the first of it, also where the search still runs. */
  function onKey(event: KeyboardEvent) {
    const first = found.current?.querySelector<HTMLElement>(ROWS);
    // While an input method composes text, Enter and the arrow belong to its list of candidates
    // and mustn't leave the field.
    if (event.nativeEvent.isComposing || !['ArrowDown', 'Enter'].includes(event.key)) return;
    event.preventDefault();
    // The arrow works with or without a query and also while selecting. Enter acts only on a
    // search outside the selection mode; otherwise it is swallowed.
    if (event.key === 'ArrowDown') first?.focus();
    else if (isSearching(state) && !selection && isFinding) opensFirst.current = true;
    else if (isSearching(state) && !selection) first?.click();
  }

  // From the first row, ArrowUp returns to the search field; from the second it goes the ordinary
  // way through walkWithArrows, as the other keys do.
  function walk(event: KeyboardEvent<HTMLElement>) {
    const isFirst = document.activeElement === found.current?.querySelector(ROWS);
    if (event.key !== 'ArrowUp' || !isFirst) return walkWithArrows(event, ROWS);
    event.preventDefault();
    moveFocus(field.current);
  }

  return (
    <>
      <span id={`${HISTORY_DIALOG_ID}-name`} hidden>
        {t('sessions.quickSearch')}
      </span>
      <header>
        <AppModalTitle className="fill cut">
          {t('navigation.allChats')}
          {owner && <span className="note soft whose">{t('sessions.ofProfile', { name: owner })}</span>}
        </AppModalTitle>
        <IconButton icon="close" label={t('sessions.closeSearch')} onClick={onClose} />
      </header>
      <div className="body">
        <div className="ends">
          <SearchInput
            ref={field}
            label={
              source === 'history'
                ? t('sessions.searchPlaceholder')
                : t('sessions.searchInSource', { source: t(`sessions.source.${source}`) })
            }
            value={state.query}
            onChange={(query) => {
              // Enter on "ab" followed by a typed "c" must not open the first hit for "abc".
              opensFirst.current = false;
              history.updateSearchQuery(query);
            }}
            onKeyDown={onKey}
          />
          <Button disabled={!selection && !describeSelection(state).canSelect} onClick={history.toggleSelectionMode}>
            {t(selection ? 'sessions.cancelSelect' : 'sessions.selectMode')}
          </Button>
          <Button icon="compose" onClick={onNewChat}>
            {t('sessions.newChat')}
          </Button>
        </div>
        <Filters history={history} state={state} projects={projects} />
        {state.upgradeRequired && <Banner tone="warn">{t('sessions.deletionStatus.upgradeRequired')}</Banner>}
        {selection && <SelectionBar history={history} state={state} />}
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys only move between the rows inside. */}
      <div ref={found} className="found" onKeyDown={walk}>
        <Found history={history} state={state} projects={projects} currentSessionId={currentSessionId} onOpen={open} />
      </div>
      <SessionOverlay management={management} origin="history" />
      {deletion && (
        <ManagedDeletion
          management={management}
          request={deletion}
          onScopeChanged={history.reconcileDeletionScope}
          onClose={closeDeletion}
        />
      )}
    </>
  );
}
