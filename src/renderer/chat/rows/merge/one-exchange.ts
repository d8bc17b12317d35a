import {
  type BubbleMessage,
  type ChatMessage,
  isAssistantError,
  isAssistantTerminalLocal,
  isBubbleMessage,
} from '../../../conversation/index.ts';
import { withoutEnding } from './endings.ts';
import { type Exchange, isAnswer, isAnswered } from './exchanges.ts';
import { isSyntheticLiveToolMessage, isToldThought, reconciliationKey, toolNameMatchKey } from './keys.ts';

/**
 * One exchange as it was streamed and as it is stored, made one. A row that both have keeps its live id. `isOver`: the
 * store knows how its turn ended.
 */
export function reconcileStreamedWithDb(live: Exchange, stored: Exchange, isOver: boolean): ChatMessage[] {
  const answered = isAnswered(stored);
  const ending = live.rest.findLast(isAssistantTerminalLocal);
  // The interface's own word on how it ended is the one that the user has read.
  const record = stored.rest.filter((row) => !(ending && (isAssistantError(row) || isStop(row))));
  const streamed = live.rest.flatMap((row) => (row === ending ? withoutEnding(ending) : row));

  const twins = pair(streamed, record, answered);
  const merged = record.map((row) => {
    const twin = twins.get(row);
    return twin ? mergeDbMetadataIntoStreamed(twin, row, record) : row;
  });
  const places = new Map(record.flatMap((row, index) => (twins.has(row) ? [[twins.get(row), index]] : [])));

  /** A stored result stays with its call, though the user may have said something before it came. */
  const afterResults = (place: number) => {
    let end = place + 1;
    for (let row = record[end]; row?.kind === 'tool_result' && !twins.has(row); row = record[end]) end++;
    return end;
  };

  const rows: ChatMessage[] = [];
  let next = 0;
  for (const [index, row] of streamed.entries()) {
    const place = places.get(row);
    if (place === undefined && isTold(row, record, answered)) continue;
    // Words that broke off are the newest that there is.
    const brokeOff = index === streamed.length - 1 && isAnswer(row) && !answered;
    const end = Math.max(next, place === undefined ? (brokeOff ? merged.length : 0) : afterResults(place));
    rows.push(...merged.slice(next, end), ...(place === undefined ? [row] : []));
    next = end;
  }
  rows.push(...merged.slice(next));

  const opener = stored.opener
    ? [live.opener ? mergeDbMetadataIntoStreamed(live.opener, stored.opener, record) : stored.opener]
    : [];
  // Of a failure that was read from the store, the store may tell no more now.
  const isForgotten = ending?.turnId === undefined && !stored.rest.some(isAssistantError);
  const overtaken = isOver && (ending?.outcomeUnknown || isForgotten) && !ending?.interrupted;
  return [...opener, ...(ending && !overtaken ? preserveLocalEnding(rows, ending) : rows)];
}

/** A stop before the agent had said anything. */
const isStop = (row: ChatMessage): boolean =>
  isBubbleMessage(row) && row.localOnly === true && row.interrupted === true;

/** The failure or the stop stands after all that is known of the turn, on its last words if these are the last. */
function preserveLocalEnding(rows: ChatMessage[], ending: BubbleMessage): ChatMessage[] {
  const index = rows.findIndex((row) => row.id === ending.id);
  const own = rows[index];
  if (!own || !isBubbleMessage(own)) return [...rows, { ...ending, content: '', pending: false }];
  if (index === rows.length - 1) return rows.with(index, { ...ending, content: own.content, pending: false });
  return [...rows, { ...ending, id: `${ending.id}:end`, content: '', pending: false }];
}

/** The live twin of each stored row that has one. */
function pair(streamed: readonly ChatMessage[], record: readonly ChatMessage[], answered: boolean) {
  const twins = new Map<ChatMessage, ChatMessage>();
  const free = new Set(streamed);
  const pairBy = (liveKey: (row: ChatMessage) => string | undefined, storedKey = liveKey) => {
    const waiting = Map.groupBy(free, liveKey);
    for (const row of record) {
      const key = twins.has(row) ? undefined : storedKey(row);
      const twin = key === undefined ? undefined : waiting.get(key)?.shift();
      if (twin && free.delete(twin)) twins.set(row, twin);
    }
  };
  pairBy((row) => row.id);
  pairBy(reconciliationKey);
  pairBy((row) => (isSyntheticLiveToolMessage(row) ? toolNameMatchKey(row) : undefined), toolNameMatchKey);

  // The answer takes the place of what was heard of it.
  const answer = answered ? record.findLast(isAnswer) : undefined;
  const heard = streamed.findLast(isStreamedText);
  const lastStep = streamed.findLastIndex((row) => row.kind === 'tool_call');
  if (answer && !twins.has(answer) && heard && free.has(heard) && streamed.indexOf(heard) > lastStep) {
    twins.set(answer, heard);
  }
  return twins;
}

const isStreamedText = (row: ChatMessage): boolean => isAnswer(row) && isBubbleMessage(row) && !row.sealed;

/** Whether the store tells in other pieces what this streamed row says. */
function isTold(row: ChatMessage, record: readonly ChatMessage[], answered: boolean): boolean {
  if (row.kind === 'reasoning') return isToldThought(row, record);
  if (!isStreamedText(row)) return false;
  const words = (it: ChatMessage) => (isBubbleMessage(it) ? it.content.replace(/\s+/g, '') : '');
  return answered || record.map(words).join('').includes(words(row));
}

function mergeDbMetadataIntoStreamed(
  live: ChatMessage,
  stored: ChatMessage,
  record: readonly ChatMessage[],
): ChatMessage {
  if (live.kind === 'tool_result' && stored.kind === 'tool_result') {
    return { ...(live.outcome && { outcome: live.outcome }), ...stored, id: live.id };
  }
  if (live.kind === 'tool_call' && stored.kind === 'tool_call') {
    const { observationEnded, ...call } = live;
    const returned = record.some((row) => row.kind === 'tool_result' && row.callId === stored.callId);
    const known = returned && live.status === 'running' ? { ...call, status: 'completed' as const } : live;
    return { ...known, callId: stored.callId, ...(stored.displayTarget && { displayTarget: stored.displayTarget }) };
  }
  if (live.kind === 'clarify' && stored.kind === 'clarify') {
    return stored.unanswered || live.answer !== undefined
      ? live
      : { ...stored, id: live.id, requestId: live.requestId };
  }
  if (!isBubbleMessage(live) || !isBubbleMessage(stored)) return live;
  const { historyNoReply, ...said } = live;
  const noReply = historyNoReply && !isAnswered({ rest: [...record] }) && { historyNoReply };
  if (live.id === stored.id) return noReply ? { ...stored, ...noReply } : stored;
  const { timestamp, attachments, delegationCompletion } = { ...stored, ...live };
  return {
    ...said,
    ...noReply,
    ...(live.role === 'agent' && { content: stored.content, pending: false }),
    ...(timestamp !== undefined && { timestamp }),
    ...(attachments && { attachments }),
    ...(delegationCompletion && { delegationCompletion }),
  };
}
