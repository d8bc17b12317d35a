import { type DragEvent, useLayoutEffect, useRef, useState } from 'react';
import type { KanbanTask } from '../../shared/engine/boards.ts';
import { useI18n } from '../i18n/index.ts';
import { Button, classes, nearestTo } from '../ui/index.ts';
import type { BoardView } from './board-state.ts';
import { ARCHIVED_COLUMN, COLUMNS, isValidDragTransition } from './moves.ts';
import { TaskCard } from './task-card.tsx';
import type { TaskActions } from './use-task-actions.tsx';
import { walkCards } from './walk.ts';

/** A column that has filled for months would else hold the window up at every refresh. */
const CARDS_AT_ONCE = 50;
/** How near the edge a dragged card scrolls the board. */
const EDGE_PX = 60;

/** What has just been finished leads; else what is most urgent. */
const inOrder = (one: KanbanTask, other: KanbanTask) =>
  (other.completed_at ?? 0) - (one.completed_at ?? 0) || other.priority - one.priority;

const cardsIn = (part: Element | null) => [...(part?.querySelectorAll<HTMLElement>('[data-task]') ?? [])];
const taskOf = ({ dataset }: HTMLElement) => dataset.task ?? '';

interface ColumnsProps {
  view: BoardView;
  actions?: TaskActions;
  onOpen(id: string): void;
  /** The column that would take the dragged card if it were let go now. */
  over?: string;
  onOver(column?: string): void;
}

export function Columns({ view, actions, onOpen, over, onOver }: ColumnsProps) {
  const { t } = useI18n();
  const [dragged, setDragged] = useState<KanbanTask>();
  const [limits, setLimits] = useState<Record<string, number>>({});
  const root = useRef<HTMLElement>(null);
  /** The task whose card has the focus, and those near it. */
  const nearest = useRef<string[]>([]);
  const isInDetail = useRef(false);
  const { tasks = [] } = view;
  // A card that changed its column meanwhile is another element, so the end of its drag is never heard.
  if (dragged && !tasks.some(({ id, status }) => id === dragged.id && status === dragged.status)) setDragged(undefined);

  // A card in another column is another element: the focus follows it, so that it can be moved on.
  useLayoutEffect(() => {
    const isLost = tasks.length > 0 && document.activeElement === document.body;
    if (!isLost || (isInDetail.current && view.detailTaskId)) return;
    const cards = new Map(cardsIn(root.current).map((card) => [card.dataset.task, card]));
    cards.get(nearest.current.find((id) => cards.has(id)))?.focus();
  }, [tasks, view.detailTaskId]);

  function onDrag(task?: KanbanTask) {
    setDragged(task);
    onOver();
  }

  /** The browser scrolls only what lies under the pointer, which is a column where there are many cards. */
  function scrollAtEdge({ currentTarget, clientX }: DragEvent<HTMLElement>) {
    const { left, right } = currentTarget.getBoundingClientRect();
    const beyond = Math.max(0, clientX - (right - EDGE_PX)) - Math.max(0, left + EDGE_PX - clientX);
    if (dragged && beyond !== 0) currentTarget.scrollLeft += beyond / 2;
  }

  return (
    <section
      ref={root}
      className="board-columns"
      aria-label={t('kanban.columns')}
      onDragOver={scrollAtEdge}
      onKeyDown={walkCards}
      onFocus={({ target }) => {
        isInDetail.current = false;
        const [card] = cardsIn(target.closest('article'));
        if (card) nearest.current = nearestTo(card, cardsIn(card.closest('section'))).map(taskOf);
      }}
      onBlur={({ relatedTarget: to }) => {
        isInDetail.current = Boolean(to?.closest('.board-detail'));
      }}
      onPointerDown={() => {
        nearest.current = [];
      }}
    >
      {[...COLUMNS, ...(view.showArchived ? [ARCHIVED_COLUMN] : [])].map((status) => {
        const own = tasks.filter((task) => task.status === status).sort(inOrder);
        const limit = limits[status] ?? CARDS_AT_ONCE;
        const takes = dragged && isValidDragTransition(dragged.status, status);
        return (
          <section
            key={status}
            data-column={status}
            className={classes('board-column', own.length === 0 && !takes && 'vacant')}
            aria-label={t(`kanban.status.${status}`)}
            onDragOver={(event) => {
              onOver(takes ? status : undefined);
              if (takes) event.preventDefault();
            }}
            onDrop={() => {
              onDrag();
              if (takes) void actions?.handleMove(dragged, status);
            }}
          >
            <h2>
              {t(`kanban.status.${status}`)} {own.length > 0 && <span className="faint num">{own.length}</span>}
            </h2>
            {takes && <div className={classes('slot', over === status && 'on')}>{t('kanban.moveHere')}</div>}
            {own
              .filter(({ id }, at) => at < limit || id === view.latestTaskId)
              .map((task) => (
                <TaskCard
                  key={task.id}
                  task={task}
                  actions={actions}
                  busy={view.actionBusy === task.id}
                  open={view.detailTaskId === task.id}
                  dragged={dragged?.id === task.id}
                  onOpen={() => onOpen(task.id)}
                  onDrag={onDrag}
                />
              ))}
            {own.length > limit && (
              <Button
                size="small"
                kind="quiet"
                onClick={() => setLimits({ ...limits, [status]: limit + CARDS_AT_ONCE })}
              >
                {t('kanban.showMore')}
              </Button>
            )}
          </section>
        );
      })}
    </section>
  );
}
