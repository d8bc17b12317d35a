/*
 * Reads from a stored row how a batch of sub-agents ended. A row with a display kind is judged by
 * its metadata, one without by the opening and the task lines of its text. Either way the counts
 * hold together: at least one task, and no more completed and failed ones than tasks.
 */
import type { DelegationCompletion } from '../../../shared/history/items.ts';
import { fieldsOf, jsonOf } from '../../../shared/record.ts';
import type { StoredMessageRow } from './row.ts';

const LEGACY_ENVELOPE =
  /^\[ASYNC DELEGATION BATCH COMPLETE — (deleg_[A-Za-z0-9_-]+)\]\r?\nA background fan-out of (\d+) subagent\(s\) you dispatched earlier has finished\./;
/**
 * Used with `match`, which counts every line that begins so and keeps no position between calls,
 * as `exec` would with the g flag.
 */
const COMPLETED_TASK = /^--- ✓ TASK \d+\/\d+/gm;
const FAILED_TASK = /^--- ✗ TASK \d+\/\d+/gm;

/** The counts of a finished batch of sub-agents, when the row tells of one. */
export function delegationCompletionFromRow(row: StoredMessageRow): DelegationCompletion | undefined {
  // An empty kind counts as none here, like null.
  if (!row.display_kind) return legacyDelegationCompletionFromRow(row);
  if (row.display_kind !== 'async_delegation_complete') return undefined;
  const metadata = fieldsOf(jsonOf(row.display_metadata));
  const { delegation_id: delegationId, task_count: tasks, completed_count: completed, failed_count: failed } = metadata;
  if (typeof delegationId !== 'string' || delegationId === '') return undefined;
  if (!isCount(tasks) || !isCount(completed) || !isCount(failed) || tasks < 1) return undefined;
  if (completed + failed > tasks) return undefined;
  return { delegationId, taskCount: tasks, completedCount: completed, failedCount: failed };
}

/** Older engines told of a finished batch in the prompt's text alone. */
export function legacyDelegationCompletionFromRow(row: StoredMessageRow): DelegationCompletion | undefined {
  if (row.display_kind || !row.content) return undefined;
  const [, delegationId, count] = LEGACY_ENVELOPE.exec(row.content) ?? [];
  // Without a match this is NaN, which `isCount` refuses.
  const taskCount = Number(count);
  if (!delegationId || !isCount(taskCount) || taskCount < 1) return undefined;
  // The announced number is the limit: for 2 tasks with three ✓ lines and one ✗ line, completed is
  // min(2, 3) = 2 and failed is min(2 - 2, 1) = 0.
  const completedCount = Math.min(taskCount, row.content.match(COMPLETED_TASK)?.length ?? 0);
  const failedCount = Math.min(taskCount - completedCount, row.content.match(FAILED_TASK)?.length ?? 0);
  return { delegationId, taskCount, completedCount, failedCount };
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
