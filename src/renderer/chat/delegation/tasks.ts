/*
 * Builds the list of delegated tasks in one walk over the transcript. Calls create task objects,
 * results and agent answers fill them in, and a user message closes the turn and moves its tasks
 * into the list. The same objects are shared by the list and the lookup maps, so later news
 * changes tasks that are already listed. A background batch can outlive its turn: its completion
 * arrives with a later user message, and the batch then replaces its children.
 */
import type { DelegationCompletion } from '../../../shared/history/items.ts';
import {
  type ChatMessage,
  isAside,
  isBubbleMessage,
  type ToolCallMessage,
  type ToolResultMessage,
} from '../rows/index.ts';
import {
  backgroundDispatch,
  foregroundCounts,
  isAgentAnswer,
  isChildCall,
  isChildId,
  isParentCall,
  type OutcomeCounts,
  terminalStatus,
} from './batches.ts';
import { childTaskName, childTaskPosition, resultDurationSeconds, safeResultSummary, safeToolName } from './names.ts';

/** "cutOff": its engine ended before it did. */
export type TaskStatus = 'running' | 'dispatched' | 'completed' | 'failed' | 'partial' | 'ended' | 'cutOff';

/** One delegated task, or a call that stands for all of its tasks. */
export interface DelegationTask extends Partial<OutcomeCounts> {
  /**
   * The id of the row that the task was first made from.
   */
  id: string;
  label: string;
  /** Made from the call, for want of news of its tasks. */
  restored: boolean;
  status: TaskStatus;
  activity?: string;
  /** Newest last. */
  activityHistory?: readonly string[];
  /**
   * Set when the row itself was a live event. Only then is its status believed before a result has
   * come.
   */
  liveEvent?: boolean;
  startedAtMs?: number;
  delegationId?: string;
  /**
   * What the row claimed, kept aside for a child that is not live until its result arrives.
   */
  reportedStatus?: ToolCallMessage['status'];
  /** The row that shows its result. */
  resultMessageId?: string;
  /**
   * Counts from 0, where the text of the row counts from 1.
   */
  taskIndex?: number;
  taskTotal?: number;
  /**
   * How many tasks a background call dispatched, by its receipt.
   */
  itemCount?: number;
  /** Of a background batch that has ended. */
  childTasks?: DelegationTask[];
  /**
   * Filled only for live children whose result was not truncated.
   */
  resultSummary?: string;
  durationSeconds?: number;
}

/** What the walk through the rows remembers. */
interface Walk {
  locale: string | undefined;
  listed: DelegationTask[];
  /** Children that may still get a result, by call id. */
  open: Map<string, DelegationTask>;
  /**
   * Background calls by delegation id. They are kept across turns, because the completion comes in
   * a later one.
   */
  batches: Map<string, DelegationTask>;
  /** The children listed for a batch while it ran. */
  liveOfBatch: Map<string, DelegationTask[]>;
  /**
   * Settled calls whose result row is still unknown; the next agent answer of the turn becomes it.
   */
  awaitingAnswer: DelegationTask[];
  turn: { children: DelegationTask[]; parents: Map<string, DelegationTask> };
}

/** The tasks that the rows tell of: each child once, or the call where nothing is known of its children. */
export function tasksFromMessages(rows: readonly ChatMessage[], locale?: string): DelegationTask[] {
  const turn = { children: [], parents: new Map() };
  const walk: Walk = {
    locale,
    listed: [],
    open: new Map(),
    batches: new Map(),
    liveOfBatch: new Map(),
    awaitingAnswer: [],
    turn,
  };
  // Merging comes before the walk, so that repeated news of a child does not create a second task.
  for (const row of mergeChildRows(rows.filter((it) => !isAside(it)))) {
    if (isBubbleMessage(row) && row.role === 'user') {
      // The turn must end first: that records the live children which the completion looks up, and
      // it clears the awaited answers, among which the completed batch is then put.
      endTurn(walk, row.delegationCompletion?.delegationId);
      if (row.delegationCompletion) completeBatch(walk, row.delegationCompletion);
    } else if (row.kind === 'tool_call') takeCall(walk, row);
    else if (row.kind === 'tool_result') takeResult(walk, row);
    else if (isAgentAnswer(row)) for (const task of walk.awaitingAnswer.splice(0)) task.resultMessageId = row.id;
  }
  // No user message follows the last turn, so it is closed here.
  endTurn(walk);
  return walk.listed;
}

/** A child that is told of several times stands where it came first, with its latest news. An end is final. */
function mergeChildRows(rows: readonly ChatMessage[]): ChatMessage[] {
  const merged: ChatMessage[] = [];
  const places = new Map<string, number>();
  let turn = 0;
  for (const row of rows) {
    if (row.role === 'user') turn++;
    if (!isChildCall(row)) {
      merged.push(row);
      continue;
    }
    // Rows with a delegation id merge across turns; without one, the same call id in another turn
    // is another child.
    const key = `${row.liveDelegationId || `turn:${turn}`}\n${row.callId}`;
    const place = places.get(key) ?? merged.length;
    places.set(key, place);
    const first = (merged[place] as ToolCallMessage | undefined) ?? row;
    // A late "running" must not reopen a child that has completed or failed.
    if (row.status === 'running' && (first.status === 'completed' || first.status === 'failed')) continue;
    // The first id is kept, so the task keeps its identity as news comes in, and so does the
    // earliest known start.
    merged[place] = { ...row, id: first.id, liveStartedAtMs: first.liveStartedAtMs ?? row.liveStartedAtMs };
  }
  return merged;
}

function takeCall({ turn, open, locale }: Walk, call: ToolCallMessage): void {
  const { id, callId, args, status, liveActivity = [], liveStartedAtMs, liveDelegationId } = call;
  const liveEvent = call.liveSubagentEvent === true;
  if (isChildId(callId)) {
    const child: DelegationTask = {
      id,
      label: childTaskName(args, locale),
      restored: false,
      status: liveEvent ? (status ?? 'running') : 'ended',
      activity: liveActivity.at(-1) ?? safeToolName(args),
      activityHistory: liveActivity,
      liveEvent,
      startedAtMs: liveEvent ? liveStartedAtMs : undefined,
      delegationId: liveDelegationId,
      reportedStatus: status,
      ...childTaskPosition(args),
    };
    // The turn and the open map hold the same object, so a result found by call id also changes
    // the listed task.
    turn.children.push(child);
    open.set(callId, child);
  } else if (isParentCall(call)) turn.parents.set(callId, { id, label: '', restored: true, status: 'completed' });
}

function takeResult(walk: Walk, result: ToolResultMessage): void {
  const child = walk.open.get(result.callId);
  const parent = walk.turn.parents.get(result.callId);
  if (child) {
    child.resultMessageId = result.id;
    // For a child that is not live, the result proves that it is over, so a claim of "running"
    // becomes "ended".
    if (!child.liveEvent)
      child.status = child.reportedStatus === 'running' ? 'ended' : (child.reportedStatus ?? 'ended');
    else if (!result.contentTruncated) {
      child.resultSummary = safeResultSummary(result.content, walk.locale);
      child.durationSeconds = resultDurationSeconds(result.content);
    }
  } else if (parent) {
    // A receipt means that the call only started a background batch; any other result already
    // holds the outcome and settles the call.
    const receipt = backgroundDispatch(result);
    if (receipt) Object.assign(parent, receipt, { status: 'dispatched' });
    else settle(walk, parent, foregroundCounts(result));
    if (receipt?.delegationId) walk.batches.set(receipt.delegationId, parent);
  }
}

function settle(walk: Walk, task: DelegationTask, counts: OutcomeCounts): void {
  Object.assign(task, counts, { status: terminalStatus(counts) });
  walk.awaitingAnswer.push(task);
}

/** The batch takes the place of its children in the list. */
function completeBatch(
  walk: Walk,
  { delegationId, taskCount, completedCount, failedCount }: DelegationCompletion,
): void {
  const batch = walk.batches.get(delegationId);
  // A completion whose dispatch was not seen in these rows changes nothing.
  if (!batch) return;
  const children = walk.liveOfBatch.get(delegationId);
  walk.liveOfBatch.delete(delegationId);
  if (children) {
    batch.childTasks = children;
    // With the list [A, X, B] and the children A and B, the result is [batch, X]. Without recorded
    // children the list stays as it is, and a call already in it changes in place.
    const first = walk.listed.find((task) => children.includes(task));
    walk.listed = walk.listed.flatMap((task) => (task === first ? batch : children.includes(task) ? [] : task));
  }
  // What neither completed nor failed has merely ended: 5 tasks with 2 completed and 1 failed
  // leave 2. The floor covers reports that add up to more than the total.
  const endedCount = Math.max(0, (taskCount ?? batch.itemCount ?? 1) - completedCount - failedCount);
  settle(walk, batch, { completedCount, failedCount, endedCount });
}

function endTurn(walk: Walk, preservedBatch?: string): void {
  const parents = [...walk.turn.parents.values()];
  const children: DelegationTask[] = [];
  for (const child of walk.turn.children) {
    const batch = walk.batches.get(child.delegationId ?? '');
    // News of a batch that is already over goes into that batch, replacing a child with the same
    // id, and not into the list.
    if (!batch || batch.status === 'dispatched') children.push(child);
    else batch.childTasks = [...(batch.childTasks ?? []).filter(({ id }) => id !== child.id), child];
  }

  const [only] = parents;
  // Only a lone background call can claim children here.
  if (parents.length === 1 && only?.status === 'dispatched' && only.delegationId) {
    const named = children.filter((child) => child.delegationId === only.delegationId);
    // Children without a delegation id are credited to the call only if none has one and their
    // number fits: three for a receipt of 3, but not two.
    const allNameless = children.length === only.itemCount && children.every((child) => !child.delegationId);
    const own = allNameless ? children : named;
    if (own.length > 0) walk.liveOfBatch.set(only.delegationId, own);
  }
  // A call starts out as "completed" before anything is known, so that status alone does not
  // count; it needs a receipt or an outcome.
  const told = parents.filter((parent) => parent.status === 'dispatched' || parent.completedCount !== undefined);
  walk.listed.push(...(children.length > 0 ? children : told));

  walk.turn = { children: [], parents: new Map() };
  walk.awaitingAnswer = [];
  // Only children of the batch that is just completing may still receive a result in the next
  // turn.
  walk.open = new Map([...walk.open].filter(([, child]) => preservedBatch && child.delegationId === preservedBatch));
}
