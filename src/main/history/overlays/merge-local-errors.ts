import {
  ERROR_SYNTHETIC_ID_BASE,
  isBackgroundSessionHistoryRow,
  isContinuationRow,
} from '../../../shared/history/ids.ts';
import type { HistoryAssistantItem, HistoryItem, HistoryUserItem } from '../../../shared/history/items.ts';
import { normalizeBubbleContentForMatch } from '../../../shared/history/prompt-text.ts';
import { validSessionTime } from '../../../shared/history/sessions.ts';
import type { SessionLocalError } from './local-errors.ts';

/** In seconds. The engine reads the clock more coarsely than the page, on Windows by far. */
const CLOCK_SLACK = 0.05;
/** Another machine has a clock of its own. More would take a “go on” that never arrived for the one before it. */
export const FAR_CLOCK_SLACK = 2;
/** How long after a stop the engine still stores what had been said by then. */
const STOPPING = 5;

interface Turn {
  user: HistoryUserItem;
  start: number;
  end: number;
  errors: Set<string>;
  answered: boolean;
  /** The last thing in it is the agent's word. */
  finished: boolean;
  /** 0 when the turn isn't a stored one with a time. */
  time: number;
}

export interface Period {
  from?: number;
  until?: number;
}

/** The history with every failed turn visible once: as an error on the stored turn, or as a turn of its own. */
export function mergeSessionLocalErrors(
  items: readonly HistoryItem[],
  errors: readonly SessionLocalError[],
  period: Period = {},
  slack = CLOCK_SLACK,
): HistoryItem[] {
  const turns = findTurns(items);
  const dated = turns.filter((turn) => turn.time > 0);
  const attached = new Set<Turn>();
  const stopped = new Set<HistoryItem | undefined>();
  const inserted = new Map<number, HistoryItem[]>();
  const insert = (position: number, ...rows: HistoryItem[]) =>
    inserted.set(position, [...(inserted.get(position) ?? []), ...rows]);

  for (const [n, error] of errors.entries()) {
    if (!isWithin(error, period)) continue;
    const taken = turnOfPrompt(error, dated, slack);
    if (error.stoppedAt !== undefined) {
      const last =
        taken && items.slice(taken.start, taken.end).findLast((item) => !isBackgroundSessionHistoryRow(item.id));
      if (!taken || taken.errors.size > 0 || !isStoppedAt(error.stoppedAt + slack, taken, last)) continue;
      if (last?.kind === 'assistant') stopped.add(last);
      else insert(taken.end, { kind: 'assistant', id: ERROR_SYNTHETIC_ID_BASE - 2 * n, content: '', stopped: true });
      continue;
    }
    const turn = error.sentAt === undefined ? turnOf(error, dated) : taken;
    if (isVisible(error, turn, turns) || (error.outcomeUnknown && taken?.finished)) continue;
    const id = ERROR_SYNTHETIC_ID_BASE - 2 * n;
    const answer: HistoryAssistantItem = { kind: 'assistant', id: id - 1, content: '', error: error.error };
    if (error.createdAt) answer.timestamp = error.createdAt;
    if (turn && (taken || !turn.answered) && turn.errors.size === 0 && !attached.has(turn)) {
      attached.add(turn);
      insert(turn.end, answer);
    } else {
      insert(
        followingTurn(error, dated)?.start ?? items.length,
        { kind: 'user', id, content: error.userContent },
        answer,
      );
    }
  }
  const before = (position: number) => inserted.get(position) ?? [];
  const shown = (item: HistoryItem) => (stopped.has(item) ? { ...item, stopped: true as const } : item);
  return [...items.flatMap((item, position) => [...before(position), shown(item)]), ...before(items.length)];
}

/** An error without a time belongs to the end. */
function isWithin({ createdAt }: SessionLocalError, { from, until }: Period): boolean {
  const hasBegun = (time: number) => !createdAt || time <= createdAt || time < untilOf(createdAt);
  return (from === undefined || hasBegun(from)) && (until === undefined || !hasBegun(until));
}

function findTurns(items: readonly HistoryItem[]): Turn[] {
  const turns: Turn[] = [];
  for (const [position, item] of items.entries()) {
    // Answers of background tasks stand between the turns of the conversation without being part of it.
    if (isBackgroundSessionHistoryRow(item.id)) continue;
    const turn = turns.at(-1);
    if (item.kind === 'user' && !item.delegationCompletion) {
      if (turn) turn.end = position;
      const time = item.id >= 0 ? validSessionTime(item.timestamp) : 0;
      turns.push({
        user: item,
        start: position,
        end: items.length,
        errors: new Set(),
        answered: false,
        finished: false,
        time,
      });
    } else if (turn && item.kind === 'assistant') {
      if (item.error) turn.errors.add(item.error);
      if (item.content.trim() !== '' || item.attachments?.length) turn.answered = true;
      turn.finished = turn.answered;
    } else if (turn && (item.kind === 'tool_call' || item.kind === 'tool_result')) turn.finished = false;
  }
  return turns;
}

/** The turn that the engine made of a prompt: the first with its words since it left. */
function turnOfPrompt(
  { sentAt, userContent }: SessionLocalError,
  dated: readonly Turn[],
  slack: number,
): Turn | undefined {
  if (sentAt === undefined) return undefined;
  const words = normalizeBubbleContentForMatch(userContent);
  return dated.find(
    ({ time, user }) => untilOf(time) >= sentAt - slack && normalizeBubbleContentForMatch(user.content) === words,
  );
}

/** False for one that was asked later, and for one that has gone on since, as for the end of a process. */
const isStoppedAt = (time: number, turn: Turn, last: HistoryItem | undefined): boolean =>
  turn.time <= time && (last?.timestamp ?? 0) <= time + STOPPING;

/** The stored turn that failed: the one with its text that was the present one when the error was recorded. */
function turnOf({ createdAt, userContent }: SessionLocalError, dated: readonly Turn[]): Turn | undefined {
  if (!createdAt) return undefined;
  const matches = dated.filter((turn, n) => {
    const next = dated[n + 1]?.time ?? Number.POSITIVE_INFINITY;
    const begun = turn.time <= createdAt || turn.time < untilOf(createdAt);
    return turn.user.content === userContent && begun && next >= createdAt;
  });
  return matches.length === 1 ? matches[0] : undefined;
}

const followingTurn = ({ createdAt }: SessionLocalError, dated: readonly Turn[]): Turn | undefined =>
  createdAt ? dated.find((turn) => turn.time > createdAt && turn.time >= untilOf(createdAt)) : undefined;

/** A time in whole seconds stands for any moment of its second. */
const untilOf = (time: number): number => (Number.isInteger(time) ? time + 1 : time);

function isVisible(error: SessionLocalError, turn: Turn | undefined, turns: readonly Turn[]): boolean {
  if (turn?.errors.has(error.error)) return true;
  const [only, ...more] = turns.filter((it) => it.user.content === error.userContent);
  if (!only || more.length > 0 || !only.errors.has(error.error)) return false;
  return !error.createdAt || isContinuationRow(only.user.id);
}
