/*
 * Draws the board page: header, columns, the panel of the opened task and the dialog for a new
 * one. The board state made here is the common source: its store feeds `view`, and children get
 * either `board` or parts of `view` and act through it. Polling and the refresh button read the
 * board again. Which task is open is kept in the store as an id, while dragging and creating are
 * local to the page.
 */
import { useEffect, useRef, useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { useStore } from '../store.ts';
import { Banner, Button, Empty, IconButton, LoadFailure, Skeleton, Switch, toast } from '../ui/index.ts';
import { usePolling } from '../use-polling.ts';
import { BoardChooser } from './board-chooser.tsx';
import { createBoardState, HQ_BOARD_SLUG } from './board-state.ts';
import { Columns } from './columns.tsx';
import { ARCHIVED_COLUMN } from './moves.ts';
import { NewTaskDialog } from './new-task-dialog.tsx';
import { cardOf, TaskDetail } from './task-detail.tsx';
import { useTaskActions } from './use-task-actions.tsx';
import './boards.css';

const POLL_INTERVAL_MS = 6000;

export function Kanban({ profile, connection, visible }: { profile: string; connection: string; visible: boolean }) {
  const { t } = useI18n();
  // Made on the first render only, so the state belongs to the profile of that mount; another
  // profile needs a new mount.
  const [board] = useState(() => createBoardState(profile));
  const view = useStore(board.store);
  const taskActions = useTaskActions(board);
  const [creating, setCreating] = useState(false);
  const [created, setCreated] = useState<string>();
  // The column a dragged card is over. It is held here because both the columns and the hint below
  // them depend on it.
  const [over, setOver] = useState<string>();
  const body = useRef<HTMLDivElement>(null);
  usePolling(board.refresh, POLL_INTERVAL_MS, visible);

  // Far down in its column nobody would see the new task, and create it again. The dialog has left the focus nowhere yet.
  useEffect(() => {
    // Focusing also scrolls the card into view. If the user has already put the focus elsewhere it
    // stays there, and a card that isn't drawn is passed over.
    if (created && document.activeElement === document.body) cardOf(created)?.focus({ focusVisible: true });
  }, [created]);

  // Must stay below the hooks: React needs the same hooks in the same order on every render, and
  // this return would skip those after it.
  if (view.remoteUnsupported) {
    return (
      <Empty icon="board" title={t('kanban.remoteUnsupportedTitle')}>
        {t('kanban.remoteUnsupportedHint')}
      </Empty>
    );
  }

  async function showArchived(shown: boolean) {
    await board.showArchived(shown);
    // It stands beyond all others, and is as wide as it will be only with its cards.
    const column = body.current?.querySelector(`[data-column="${ARCHIVED_COLUMN}"]`);
    // The column may be absent, hence the `?.`. `nearest` scrolls no further than needed, and not
    // at all if the column is in sight.
    if (shown) column?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }

  async function dispatch() {
    const { data } = await board.act(
      'dispatch',
      () => window.ostrelAPI.kanbanDispatchOnce(false, profile),
      'kanban.errDispatch',
    );
    // Only an empty list means that nothing was ready. After a failure there is no list, its
    // length is undefined, and the toast stays away.
    if (data?.spawned?.length === 0) toast(t('kanban.nothingReady'));
  }

  const readOnly = view.activeBoardSlug === HQ_BOARD_SLUG;
  // Without actions the cards offer no menu and can't be dragged, and the panel leaves out its
  // assignee, comment form and events.
  const actions = readOnly ? undefined : taskActions;
  // Tasks have three states: undefined before they are read, which draws the skeleton, an empty
  // list, which draws the invitation, and a filled one, which draws the columns.
  const hasTasks = !!view.tasks?.length;
  const isReady = view.tasks?.some(({ status }) => status === 'ready');
  // Looked up afresh in the current list, so the panel follows each reload and goes away when its
  // task is no longer listed.
  const opened = view.tasks?.find(({ id }) => id === view.detailTaskId);
  // Shown in one place only: inside the panel while a task is open, otherwise above the columns,
  // where it takes precedence over a load error.
  const refusal = view.actionError && (
    <Banner
      tone="bad"
      actions={
        <Button size="small" onClick={() => board.say()}>
          {t('common.dismiss')}
        </Button>
      }
    >
      {view.actionError}
    </Banner>
  );
  return (
    <div className="board-page">
      <header>
        <h1>{t('kanban.title')}</h1>
        <BoardChooser board={board} view={view} />
        <span className="fill" />
        <div className="ends">
          <label className="ends soft" htmlFor="board-archived">
            {t('kanban.status.archived')}
            <Switch id="board-archived" checked={view.showArchived} onChange={showArchived} />
          </label>
          <IconButton icon="refresh" label={t('kanban.refresh')} onClick={board.loadAll} />
          <Button
            icon="play"
            data-tip={t('kanban.dispatchTooltip')}
            disabled={readOnly}
            busy={view.actionBusy === 'dispatch'}
            onClick={dispatch}
          >
            {t('kanban.dispatch')}
          </Button>
          <Button kind="primary" icon="plus" disabled={readOnly} onClick={() => setCreating(true)}>
            {t('kanban.newTask')}
          </Button>
        </div>
      </header>
      {(!opened && refusal) || (view.loadError && <LoadFailure onRetry={board.loadAll}>{view.loadError}</LoadFailure>)}
      <div ref={body} className="board-body">
        {!view.tasks && !view.loadError && <Skeleton />}
        {view.tasks?.length === 0 && (
          <Empty icon="board" title={t('kanban.empty')}>
            {t(readOnly ? 'kanban.readOnly' : 'kanban.subtitle')}
            {!readOnly && <Button onClick={() => setCreating(true)}>{t('schedules.firstTask')}</Button>}
          </Empty>
        )}
        {hasTasks && <Columns view={view} actions={actions} onOpen={board.showDetail} over={over} onOver={setOver} />}
        {opened && (
          <TaskDetail
            key={opened.id}
            task={opened}
            detail={view.detail}
            board={board}
            actions={actions}
            refusal={refusal}
            busy={view.actionBusy === opened.id}
            place={JSON.stringify([connection, profile])}
          />
        )}
      </div>
      {hasTasks && (
        <p className="note faint">
          {over
            ? t('kanban.dropHint', { column: t(`kanban.status.${over}`) })
            : t(readOnly ? 'kanban.readOnly' : 'kanban.moveHint')}
          {!over && !readOnly && isReady && ` · ${t('kanban.dispatchHint')}`}
        </p>
      )}
      {creating && (
        <NewTaskDialog
          board={board}
          onClose={(id) => {
            // Both updates land in one render, so the effect on `created` runs when the dialog is
            // already gone. Cancelling passes no id, and nothing is focused.
            setCreating(false);
            setCreated(id);
          }}
        />
      )}
      {taskActions.dialogs}
    </div>
  );
}
