/*
 * Draws delegated tasks as a foldable list below a button that sums them up. The caller owns the
 * open state and hands in two sets of tasks, one to list and one to count. While the list is open,
 * each task gets a mark, a label, a state, a time if known, and its activity or summary. A clock
 * that ticks only when needed drives the elapsed times.
 */
import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Button, classes, Icon, Spinner } from '../../ui/index.ts';
import { formatsOf } from '../formats.ts';
import { countTasks } from './slots.ts';
import type { DelegationTask, TaskStatus } from './tasks.ts';
import './delegation.css';

interface TaskListProps {
  title: string;
  /** Names the button that folds the list, for screen readers. */
  toggleLabel: string;
  /**
   * The tasks that are listed, in the order given.
   */
  tasks: readonly DelegationTask[];
  /**
   * May differ from the listed ones, as when a single finished batch stands for all of its tasks.
   */
  counted: readonly DelegationTask[];
  open: boolean;
  onOpenChange(open: boolean): void;
  /**
   * Without it no button for opening a result is drawn.
   */
  onOpenResult?(rowId: string): void;
}

/** Delegated tasks under a line that counts them and folds them away. */
export function TaskList({ title, toggleLabel, counted, open, onOpenChange, ...list }: TaskListProps) {
  const { t } = useI18n();
  const counts = countTasks(counted).map(([status, count]) => t(`chat.delegation.${status}Count`, { count }));
  return (
    <>
      <button
        type="button"
        className="row"
        aria-label={[toggleLabel, ...counts].join(' · ')}
        aria-expanded={open}
        onClick={() => onOpenChange(!open)}
      >
        <Icon name="fork" />
        <span className="named">
          <span className="title">{title}</span>
          <span className="cut soft" role="status">
            {counts.join(' · ')}
          </span>
        </span>
        <Icon name="next" className="turn" />
      </button>
      {open && <Tasks {...list} />}
    </>
  );
}

function Tasks({ tasks, onOpenResult }: Pick<TaskListProps, 'tasks' | 'onOpenResult'>) {
  const { t, locale } = useI18n();
  // One id at a time, so unfolding a task folds the one before. Folding the whole list unmounts
  // this component and forgets it.
  const [expanded, setExpanded] = useState<string>();
  // A running task without a start time shows no elapsed time and so needs no clock.
  const now = useNow(tasks.some((task) => task.status === 'running' && task.startedAtMs !== undefined));

  function timeOf({ status, startedAtMs, durationSeconds }: DelegationTask): string | undefined {
    const inSeconds = (count: number | string) => t('chat.delegation.elapsedUnit', { count });
    // The unit differs by state: a start in milliseconds for a running task, a length in seconds
    // for the others.
    const since = status === 'running' ? startedAtMs : durationSeconds;
    if (since === undefined) return undefined;
    if (status !== 'running') return inSeconds(formatsOf(locale).tenths.format(since));
    // The clock may be older than the start, since it is renewed once a second: 400 ms too early
    // would round down to -1, hence the floor of 0. A difference of 2900 ms shows 2.
    return inSeconds(Math.max(0, Math.floor((now - since) / 1000)));
  }

  return (
    <ol>
      {tasks.map((task) => {
        // Only two or more entries make a row that unfolds. The unfolded text leaves out the
        // newest, which the detail already shows while the task runs.
        const { id, status, activityHistory: history = [], resultMessageId } = task;
        const label = task.restored
          ? t('chat.delegation.restoredTask')
          : task.label || t('chat.delegation.unnamedTask');
        // An activity is of interest only while it lasts; afterwards the summary takes its place,
        // if there is one.
        const detail = status === 'running' ? task.activity : task.resultSummary;
        const isOver = status !== 'running' && status !== 'dispatched';
        const time = timeOf(task);
        const line = (
          <>
            <StatusMark status={status} />
            <span className="named">
              <bdi className="cut" data-tip={label}>
                {label}
              </bdi>
              <span className={classes('note', hasFailed(status) ? 'bad' : 'soft')}>
                {t(`chat.delegation.${status}`)}
              </span>
              {time && <span className="note faint num">{time}</span>}
            </span>
          </>
        );
        return (
          <li key={id}>
            {history.length > 1 ? (
              <button
                type="button"
                className="row"
                aria-expanded={expanded === id}
                onClick={() => setExpanded(expanded === id ? undefined : id)}
              >
                {line}
                <Icon name="next" className="turn" />
              </button>
            ) : (
              <div className="row still">{line}</div>
            )}
            {expanded === id && <p className="faint">{history.slice(0, -1).join('\n')}</p>}
            {detail && <p className="soft">{detail}</p>}
            {isOver && !task.liveEvent && resultMessageId && onOpenResult && (
              <Button kind="quiet" size="small" onClick={() => onOpenResult(resultMessageId)}>
                {t('chat.delegation.viewResult')}
              </Button>
            )}
          </li>
        );
      })}
    </ol>
  );
}

/**
 * A partial outcome is coloured as a failure but gets an icon of its own.
 */
const hasFailed = (status: TaskStatus): boolean => status === 'failed' || status === 'partial';

function StatusMark({ status }: Pick<DelegationTask, 'status'>) {
  if (status === 'running') return <Spinner />;
  if (status === 'completed') return <Icon name="check" className="ok" />;
  if (hasFailed(status)) return <Icon name={status === 'failed' ? 'failed' : 'alert'} className="bad" />;
  // Dispatched, ended and cut off tasks share the plain dot, so the text beside it has to tell
  // them apart.
  return <span className="dot" />;
}

/** The time, new every second while it is needed. */
function useNow(ticking: boolean): number {
  // The function itself is passed, so React calls it for the first render only.
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    // The effect depends on the flag alone, so the render that a tick causes does not restart the
    // timer. When ticking stops, the last time stays.
    if (!ticking) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [ticking]);
  return now;
}
