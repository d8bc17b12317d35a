/*
 * Draws one task as a card that can be opened, dragged, moved by keyboard or handled from a menu.
 * What it offers comes from `actions`, and the moves by key go there too, while opening and
 * dragging are reported to the parent.
 */
import type { KeyboardEvent } from 'react';
import type { KanbanTask } from '../../shared/engine/boards.ts';
import { withoutMarkdown } from '../../shared/markdown.ts';
import { taskFailure } from '../chat/index.ts';
import { directionOf, useI18n } from '../i18n/index.ts';
import { formatMoment } from '../moment.ts';
import { classes, IconButton, Menu, MenuItem, Spinner } from '../ui/index.ts';
import { columnBeside, PRIORITIES } from './moves.ts';
import type { TaskActions } from './use-task-actions.tsx';

interface TaskCardProps {
  task: KanbanTask;
  /** Absent on a board that is only read. */
  actions?: TaskActions;
  busy: boolean;
  open: boolean;
  dragged: boolean;
  onOpen(): void;
  onDrag(task?: KanbanTask): void;
}

export function TaskCard({ task, actions, busy, open, dragged, onOpen, onDrag }: TaskCardProps) {
  const { t, locale } = useI18n();
  // Empty on a board that is only read, which removes the menu and makes the card undraggable.
  const offered = actions?.offeredFor(task) ?? [];
  // Normal priority, 0, gets no label, nor does a value that isn't in the list.
  const priority = PRIORITIES.find(([value]) => value !== 0 && value === task.priority);
  // A running task shows its start, a finished one its end, others no time at all.
  const since = task.status === 'running' ? task.started_at : task.status === 'done' && task.completed_at;
  // The times are in seconds and the formatter takes milliseconds; parts that are missing drop out
  // before joining.
  const line = [task.assignee, priority && t(priority[1]), since && formatMoment(since * 1000, locale)].filter(Boolean);

  function onKeyDown(event: KeyboardEvent) {
    if (!event.altKey || !['ArrowLeft', 'ArrowRight'].includes(event.key)) return;
    // Alt with an arrow is also the browser's way through its history, so it is held back even
    // when no move follows.
    event.preventDefault();
    // Right means onward in a left-to-right language: true equals true gives 1. In a right-to-left
    // one it gives -1, and the left arrow gives 1, as false equals false.
    const to = columnBeside(task.status, (event.key === 'ArrowRight') === (directionOf(locale) === 'ltr') ? 1 : -1);
    // No column lies beyond the last, so `done` with a step onward yields undefined.
    if (to && !busy) void actions?.handleMove(task, to);
  }

  return (
    <article
      className={classes('card board-task', dragged && 'dragged')}
      aria-busy={busy}
      aria-current={open || undefined}
      draggable={offered.length > 0 && !busy}
      onDragStart={(event) => {
        event.dataTransfer.effectAllowed = 'move';
        event.dataTransfer.setData('application/x-quorvel-task', task.id);
        requestAnimationFrame(() => onDrag(task)); // a card that moves at once can't be dragged
      }}
      onDragEnd={() => onDrag()}
    >
      <button type="button" className="hit" data-task={task.id} onClick={onOpen} onKeyDown={onKeyDown}>
        <bdi>{task.title}</bdi>
      </button>
      {task.status === 'blocked' && task.reason && <span className="note bad excerpt">{taskFailure(task.reason)}</span>}
      {task.result && <span className="note soft excerpt">{withoutMarkdown(task.result)}</span>}
      {(line.length > 0 || busy) && (
        <span className="note soft ends">
          {(busy || task.status === 'running') && <Spinner />}
          <span className="cut">{line.join(' · ')}</span>
        </span>
      )}
      {offered.length > 0 && (
        <Menu trigger={<IconButton icon="more" label={t('kanban.options')} />}>
          {offered.map(({ label, run }) => (
            <MenuItem key={label} disabled={busy} onSelect={run}>
              {label}
            </MenuItem>
          ))}
        </Menu>
      )}
    </article>
  );
}
