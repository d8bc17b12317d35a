/*
 * Lays the tasks of a batch out over numbered slots and counts them by state. For a panel, the
 * rows become tasks first; when they belong to one background dispatch, its receipt says how many
 * slots there are, and children, goal labels and placeholders are fitted into them. Otherwise the
 * tasks are merely sorted. The view of the active batch reads the child rows directly instead and
 * keeps just the slots that have not ended. Nothing is stored between calls.
 */
import { t } from '../../i18n/index.ts';
import type { ChatMessage } from '../rows/index.ts';
import {
  backgroundDispatch,
  isChildCall,
  messagesForDelegationBatch,
  parentDelegationCalls,
  resultForCall,
  unfinishedBatches,
} from './batches.ts';
import { childTaskName, childTaskPosition, dispatchedGoalLabels } from './names.ts';
import { type DelegationTask, type TaskStatus, tasksFromMessages } from './tasks.ts';

type Rows = readonly ChatMessage[];

const MOST_SLOTS = 20;

/**
 * Slots count from 0 and stop at the limit: a count of 30 gives 0 to 19.
 */
const slotsOf = (count: number): number[] => [...Array(Math.min(count, MOST_SLOTS)).keys()];
const numbered = (slot: number, locale: string): string => `${t('chat.delegation.unnamedTask', locale)} ${slot + 1}`;

/** What a panel lists for its rows, and the tasks over which it counts. */
export function panelTasks(rows: Rows, locale: string): { shown: DelegationTask[]; counted: DelegationTask[] } {
  const tasks = tasksFromMessages(rows, locale);
  const [call] = parentDelegationCalls(rows);
  const receipt = call && backgroundDispatch(resultForCall(rows, call));
  // A child that names another batch, or none, rules out the fixed slots, since it could not be
  // placed by this receipt. Restored tasks are exempt, as they stand for the call itself.
  if (!call || !receipt || tasks.some((task) => !task.restored && (task.delegationId ?? '') !== receipt.delegationId)) {
    // Tasks without an index sort last and keep their order among themselves.
    const last = Number.MAX_SAFE_INTEGER;
    const shown = tasks.toSorted((one, other) => (one.taskIndex ?? last) - (other.taskIndex ?? last));
    return { shown, counted: shown };
  }

  const count = receipt.itemCount;
  const labels = dispatchedGoalLabels(call.args, count, locale);
  // The restored task of this call loses "dispatched" once the batch has settled, so finding it
  // here means that the batch is over.
  const batch = tasks.find((task) => task.restored && task.id === call.id && task.status !== 'dispatched');
  if (batch) {
    const shown = fillSlots(batch.childTasks ?? [], count).map((child, slot) => ({
      ...child,
      id: child?.id ?? `${call.id}-finished-${slot}`,
      label: labels[slot] || child?.label || numbered(slot, locale),
      restored: false,
      activity: '',
      resultMessageId: undefined,
      status: finishedStatus(child, batch, count),
    }));
    // The batch itself is counted, not its slots: its reported numbers hold even where children
    // are unknown or the list was cut at the limit.
    return { shown, counted: [batch] };
  }

  const children = tasks.filter((task) => !task.restored);
  const shown = fillSlots(children, count).map((child, slot): DelegationTask => {
    const isPending = !child || child.status === 'running';
    // Once observation of the call has ended no further news can be expected, so what was running
    // or not yet begun shows as cut off.
    const status = isPending && call.observationEnded ? 'cutOff' : (child?.status ?? 'dispatched');
    // The label of a slot is used only for a child that named this place; one that merely fills a
    // gap may have a different goal.
    if (child) return { ...child, status, label: (hasPlace(child, count) && labels[slot]) || child.label };
    return { id: `${call.id}-pending-${slot}`, label: labels[slot] || numbered(slot, locale), restored: false, status };
  });
  return { shown, counted: shown };
}

/**
 * A child that says "(1/2)" in a batch of 3 counts as naming no place.
 */
const hasPlace = (child: DelegationTask, count: number): boolean => child.taskTotal === count;

/** A child goes to the place that it names; those that name none, or a taken one, fill the gaps in order. */
function fillSlots(children: readonly DelegationTask[], count: number): (DelegationTask | undefined)[] {
  // With a count of 3 and the children A "(2/3)", B without a place and C "(2/3)", the places are
  // first [none, A, none]; B and C then fill the gaps, giving [B, A, C]. Children left over when
  // the slots are full are dropped.
  const placed = slotsOf(count).map((slot) => children.find((it) => hasPlace(it, count) && it.taskIndex === slot));
  const waiting = children.filter((child) => !placed.includes(child));
  return placed.map((child) => child ?? waiting.shift());
}

function finishedStatus(child: DelegationTask | undefined, batch: DelegationTask, count: number): TaskStatus {
  if (child?.status === 'completed' || child?.status === 'failed') return child.status;
  // For a child whose own end is unknown, the totals settle it only if they are unanimous: 3 of 3
  // completed gives "completed", 2 of 3 gives "ended".
  if (batch.completedCount === count) return 'completed';
  return batch.failedCount === count ? 'failed' : 'ended';
}

/**
 * The counts are shown in this order.
 */
const COUNTED = ['running', 'dispatched', 'completed', 'failed', 'ended', 'cutOff'] as const;

/** How many tasks are in each state, for the states that any is in. */
export function countTasks(tasks: readonly DelegationTask[]): [status: (typeof COUNTED)[number], count: number][] {
  const countOf = (task: DelegationTask, status: (typeof COUNTED)[number]): number => {
    if (status === 'running' || status === 'cutOff') return Number(task.status === status);
    if (status === 'dispatched') return task.status === status ? (task.itemCount ?? 1) : 0;
    // A task with totals adds those whatever its own status is: 2 completed and 1 failed add 2 and
    // 1, even for a batch marked "partial".
    return task[`${status}Count`] ?? Number(task.status === status);
  };
  return COUNTED.flatMap((status) => {
    const count = tasks.reduce((sum, task) => sum + countOf(task, status), 0);
    return count > 0 ? [[status, count]] : [];
  });
}

/** The tasks still to end of the newest batch that runs in the background; nothing before the first has begun. */
export function activeBatch(rows: Rows, locale: string): { batchId: string; pending: DelegationTask[] } | undefined {
  const active = unfinishedBatches(rows).at(-1);
  if (!active) return undefined;
  const { call, batchId } = active;
  const count = backgroundDispatch(resultForCall(rows, call))?.itemCount ?? 0;
  const labels = dispatchedGoalLabels(call.args, count, locale);
  const children = messagesForDelegationBatch(rows, call).filter(isChildCall);
  const pending = slotsOf(count).flatMap((slot): DelegationTask | [] => {
    const child = children.findLast(({ args }) => {
      // The only task of a batch carries no number.
      const { taskIndex, taskTotal } = childTaskPosition(args) ?? { taskIndex: 0, taskTotal: 1 };
      return taskTotal === count && taskIndex === slot;
    });
    // The latest row of the child decides; any state but running takes the slot out of the pending
    // ones.
    if (child && child.status !== 'running') return [];
    return {
      id: `${call.id}-${slot}`,
      label: labels[slot] || (child && childTaskName(child.args, locale)) || numbered(slot, locale),
      restored: false,
      status: child ? 'running' : 'dispatched',
      activity: child?.liveActivity?.at(-1),
      startedAtMs: child?.liveStartedAtMs,
    };
  });
  return children.length > 0 && pending.length > 0 ? { batchId, pending } : undefined;
}
