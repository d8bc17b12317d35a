import { type ChatMessage, isAssistantTerminalLocal, isBubbleMessage, isSaidAs } from '../../../conversation/index.ts';
import { beginsExchange, isAside } from '../place.ts';
import { withoutOvertakenDoubts } from './endings.ts';
import { alignExchanges, type Exchange, exchangesOf, isAnswer, isAnswered, rowsOf } from './exchanges.ts';
import { isToldThought, reconciliationKey } from './keys.ts';
import { reconcileStreamedWithDb } from './one-exchange.ts';

/**
 * The transcript with what the store knows better: each question and each answer once, in the store's order, and all
 * that only this interface knows in its place. `stored` may be the newest part of the conversation alone. No turn may
 * be streaming: its events would say again what is taken from the store here.
 */
export function reconcileAfterDbRefresh(
  current: readonly ChatMessage[],
  stored: readonly ChatMessage[],
): ChatMessage[] {
  const recorded = exchangesOf(withResultsAtCalls(withoutCallRows(stored, current).filter((row) => !isAside(row))));
  const { live, twins } = withTwins(exchangesOf(current.filter((row) => !isAside(row))), recorded);

  const rows: ChatMessage[] = [];
  // What lies before the first shared exchange is earlier history, which is none of this merge's business.
  let next = twins.find((twin) => twin !== undefined) ?? recorded.length;
  const lastShared = twins.findLastIndex((twin) => twin !== undefined);
  /** Its line was lost while it waited, and what the engine did before it stands below it here. */
  const isToldElsewhere = ({ opener, rest }: Exchange) =>
    rest.some((row) => isBubbleMessage(row) && row.outcomeUnknown) &&
    recorded.some((it, at) => at >= next && !twins.includes(at) && keyOf(it.opener) === keyOf(opener));
  for (const [index, exchange] of live.entries()) {
    const twin = twins[index];
    const record = twin === undefined ? undefined : recorded[twin];
    if (twin === undefined || !record) {
      if (!isToldElsewhere(exchange)) rows.push(...rowsOf(exchange));
      continue;
    }
    const later = index === lastShared ? recorded.slice(twin + 1) : [];
    const following = twins.slice(index + 1).find((it) => it !== undefined) ?? recorded.length;
    const strangers = recorded.slice(twin + 1, following);
    // To the store, steering is a question: the turn has ended once the last of them is answered.
    const nextTurn = twins.find((it, at) => it !== undefined && at > index && isOwnTurn(live[at])) ?? recorded.length;
    const steering = recorded.slice(twin + 1, nextTurn).filter(isSteering);
    const own = withoutBeginnings(withoutRowsOf(exchange, strangers, record), steering, record);
    rows.push(...recorded.slice(next, twin).flatMap(rowsOf));
    rows.push(...reconcileStreamedWithDb(own, record, isAnswered(steering.at(-1) ?? record)));
    rows.push(...later.flatMap(rowsOf));
    next = twin + 1;
  }
  return withAsides(dedupeMessageIds(rows), current).map(clearPending);
}

/**
 * Each live exchange with the index of its stored record, if it has one. After a lost line the rest of an answer comes
 * like a turn of the engine's own: without a cause in the store it belongs to what stands above it.
 */
function withTwins(given: readonly Exchange[], recorded: readonly Exchange[]) {
  const live: Exchange[] = [];
  const twins: (number | undefined)[] = [];
  const shown = new Set(given.filter(({ opener }) => opener).flatMap(keysOf));
  const missing = recorded.map(({ rest }) => ({ rest: rest.filter((row) => !shown.has(reconciliationKey(row))) }));
  for (const [at, twin] of alignExchanges(given, recorded).entries()) {
    const exchange = given[at] as Exchange;
    const above = live.at(-1);
    if (above && !exchange.opener && twin === undefined) {
      above.rest.push(...withoutRowsOf(exchange, missing, recorded[twins.at(-1) ?? -1]).rest);
    } else {
      live.push(exchange);
      twins.push(twin);
    }
  }
  return { live: live.map((it) => ({ ...it, rest: withoutOvertakenDoubts(it.rest) })), twins };
}

const keysOf = ({ rest }: Exchange) => rest.map(reconciliationKey);

const keyOf = (row: ChatMessage | undefined) => row && reconciliationKey(row);

const isSteering = ({ opener }: Exchange): boolean => opener?.role === 'user';

/** Sent from this tab, and not into a running turn. */
function isOwnTurn(exchange: Exchange | undefined): boolean {
  const opener = exchange?.opener;
  return opener !== undefined && 'turnId' in opener && !isSaidAs(opener, 'user-redirect');
}

/** The rows of a call in this tab stand beside the turns already, and would come again once they are stored. */
function withoutCallRows(stored: readonly ChatMessage[], current: readonly ChatMessage[]): ChatMessage[] {
  const spokenKey = (row: ChatMessage) => isBubbleMessage(row) && row.spoken && `${row.role}:${row.content}`;
  const shown = new Set(current.filter(isAside).map(spokenKey).filter(Boolean));
  const known = new Set(current.map(({ id }) => id));
  return stored.filter((row) => known.has(row.id) || !shown.has(spokenKey(row)));
}

/** A turn whose question never came in is streamed into the exchange before it. The store has it in its own place. */
function withoutRowsOf(exchange: Exchange, strangers: readonly Exchange[], record?: Exchange): Exchange {
  const theirs = new Set(strangers.flatMap(keysOf));
  for (const key of [undefined, ...(record ? keysOf(record) : [])]) theirs.delete(key);
  return {
    ...exchange,
    rest: exchange.rest.flatMap((row) => (theirs.has(reconciliationKey(row)) ? endingOf(row) : [row])),
  };
}

/** How it ended, without the words, which stand elsewhere. */
const endingOf = (row: ChatMessage): ChatMessage[] =>
  isBubbleMessage(row) && isAssistantTerminalLocal(row) ? [{ ...row, content: '' }] : [];

/** What was heard before this tab knew of the steering may be stored as a part of what came after it. */
function withoutBeginnings(exchange: Exchange, steering: readonly Exchange[], record: Exchange): Exchange {
  const after = steering.flatMap(({ rest }) => rest);
  const answers = isAnswered(record) ? [] : after.filter(isAnswer).map(textOf);
  const rest = exchange.rest.flatMap((row) => {
    if (isToldThought(row, after) && !isToldThought(row, record.rest)) return [];
    return isAnswer(row) && answers.some((answer) => answer.startsWith(textOf(row))) ? endingOf(row) : [row];
  });
  return { ...exchange, rest };
}

const textOf = (row: ChatMessage): string => (isBubbleMessage(row) ? row.content.trim() : '');

/** Live, a result follows its call, even if the user has steered in between. */
function withResultsAtCalls(stored: readonly ChatMessage[]): ChatMessage[] {
  const rows: ChatMessage[] = [];
  for (const row of stored) {
    const call =
      row.kind === 'tool_result' ? rows.findLastIndex((it) => it.kind === 'tool_call' && it.callId === row.callId) : -1;
    rows.splice(call === -1 ? rows.length : call + 1, 0, row);
  }
  return rows;
}

/** Puts commands and side questions back before the exchange that followed them. */
function withAsides(rows: readonly ChatMessage[], current: readonly ChatMessage[]): ChatMessage[] {
  const before = new Map<string, ChatMessage[]>();
  let asides: ChatMessage[] = [];
  for (const row of current) {
    if (isAside(row)) asides.push(row);
    else if (beginsExchange(row) && asides.length > 0) {
      before.set(row.id, asides);
      asides = [];
    }
  }
  return [...rows.flatMap((row) => [...(before.get(row.id) ?? []), row]), ...asides];
}

function dedupeMessageIds(rows: readonly ChatMessage[]): ChatMessage[] {
  const seen = new Set<string>();
  return rows.filter(({ id }) => !seen.has(id) && seen.add(id));
}

const clearPending = (row: ChatMessage): ChatMessage =>
  isBubbleMessage(row) && row.pending ? { ...row, pending: false } : row;
