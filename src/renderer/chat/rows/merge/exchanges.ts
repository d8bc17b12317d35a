import { type ChatMessage, isAssistantError, isBubbleMessage } from '../../../conversation/index.ts';
import { beginsExchange } from '../place.ts';
import { reconciliationKey } from './keys.ts';

/** A question, or a notice that the engine answers, and all that follows it up to the next one. */
export interface Exchange {
  /** Absent for the rows before the first question, and where only the store knows why the engine began by itself. */
  readonly opener?: ChatMessage;
  /** The turn that the engine began by itself. */
  engineTurn?: string;
  readonly rest: ChatMessage[];
}

export function exchangesOf(rows: readonly ChatMessage[]): Exchange[] {
  const asked = new Set(rows.filter(beginsExchange).map(turnOf));
  const exchanges: Exchange[] = [];
  for (const row of rows) {
    const last = exchanges.at(-1);
    const engineTurn = asked.has(turnOf(row)) ? undefined : turnOf(row);
    if (beginsExchange(row)) exchanges.push({ opener: row, rest: [] });
    else if (engineTurn === undefined || engineTurn === last?.engineTurn) {
      if (last) last.rest.push(row);
      else exchanges.push({ rest: [row] });
    } else if (last && isOpen(last)) {
      last.engineTurn = engineTurn;
      last.rest.push(row);
    } else exchanges.push({ engineTurn, rest: [...takeThoughtsAtEnd(last), row] });
  }
  return exchanges;
}

const turnOf = (row: ChatMessage) => ('turnId' in row ? row.turnId : undefined);

/**
 * What was read from the store without its end may be answered by a turn of which this tab knows no beginning. A thought
 * may be that turn's already.
 */
const isOpen = ({ opener, rest }: Exchange): boolean =>
  opener !== undefined &&
  turnOf(opener) === undefined &&
  !isAnswered({ rest: rest.filter((row) => row.kind !== 'reasoning') });

/** A thought doesn't say whose it is: these came before the first words of the next turn. */
function takeThoughtsAtEnd(exchange: Exchange | undefined): ChatMessage[] {
  const rows = exchange?.rest ?? [];
  return rows.splice(rows.findLastIndex((row) => row.kind !== 'reasoning') + 1);
}

export const rowsOf = ({ opener, rest }: Exchange): ChatMessage[] => (opener ? [opener, ...rest] : rest);

export const isAnswer = (row: ChatMessage | undefined): boolean =>
  row !== undefined && isBubbleMessage(row) && row.role === 'agent' && row.content.trim() !== '';

/** A stored exchange that came to its end: the last thing in it is the agent's word. */
export const isAnswered = ({ rest }: Exchange): boolean =>
  isAnswer(rest.findLast((row) => row.kind !== 'context_compaction'));

/**
 * For each live exchange the index of its stored record, if it has one; both keep their order. Those that were read
 * from the store are known by their ids, the others between them by what was asked.
 */
export function alignExchanges(live: readonly Exchange[], stored: readonly Exchange[]): (number | undefined)[] {
  const byId = new Map(stored.map(({ opener }, index) => [opener?.id, index]));
  const twins: (number | undefined)[] = [];
  let from = 0;
  const alignUpTo = (liveEnd: number, storedEnd: number) => {
    const found = bestAlignment(live.slice(twins.length, liveEnd).map(traitsOf), stored.slice(from, storedEnd));
    for (const index of found) twins.push(index === undefined ? undefined : from + index);
  };
  for (const [at, { opener }] of live.entries()) {
    const twin = opener && byId.get(opener.id);
    if (twin === undefined || twin < from) continue;
    alignUpTo(at, twin);
    twins.push(twin);
    from = twin + 1;
  }
  alignUpTo(live.length, stored.length);
  return twins;
}

interface Traits {
  /** Unknown of a turn that the engine began by itself. */
  asked: string | undefined;
  /** All that came in such a turn: its answers are often the same. */
  byItself: string | undefined;
  answer: string | undefined;
  failed: boolean;
}

function traitsOf({ opener, engineTurn, rest }: Exchange): Traits {
  const answer = rest.findLast(isAnswer);
  const isEngineOwn = opener ? isCause(opener) : engineTurn !== undefined;
  return {
    asked: opener && reconciliationKey(opener),
    byItself: isEngineOwn ? rest.flatMap((row) => reconciliationKey(row) ?? []).join('\n') : undefined,
    answer: answer && reconciliationKey(answer),
    failed: rest.some(isAssistantError),
  };
}

/** What the engine answers by itself: a notice, or the end of tasks that it had handed out. */
const isCause = (row: ChatMessage): boolean => !isBubbleMessage(row) || row.delegationCompletion !== undefined;

/** People say "go on" many times: of the pairings by question, that one counts in which most ended alike. */
function likeness(live: Traits, stored: Traits): number {
  if (live.asked === undefined) {
    if (live.byItself === undefined || stored.byItself === undefined) return 0;
    if (live.byItself === stored.byItself) return 2;
    const isHeard = live.answer !== undefined && stored.answer?.startsWith(live.answer);
    return isHeard || (live.byItself !== '' && stored.byItself.startsWith(live.byItself)) ? 1 : 0;
  }
  if (live.asked !== stored.asked) return 0;
  return 4 + 2 * Number(live.answer === stored.answer) + 2 * Number(live.failed === stored.failed);
}

function bestAlignment(live: readonly Traits[], storedExchanges: readonly Exchange[]): (number | undefined)[] {
  if (live.length === 0) return [];
  const stored = storedExchanges.map(traitsOf);
  const width = stored.length + 1;
  const best = new Uint32Array((live.length + 1) * width);
  const bestOf = (lives: number, storeds: number) => best[lives * width + storeds] ?? 0;
  for (const [i, one] of live.entries()) {
    for (const [j, other] of stored.entries()) {
      best[(i + 1) * width + j + 1] = Math.max(bestOf(i, j) + likeness(one, other), bestOf(i, j + 1), bestOf(i + 1, j));
    }
  }
  // Of equally good records the earliest: a later one would leave a stranger between them.
  const twins: (number | undefined)[] = live.map(() => undefined);
  for (let i = live.length, j = stored.length; i > 0 && j > 0; ) {
    if (bestOf(i, j) === bestOf(i, j - 1)) j--;
    else if (bestOf(i, j) === bestOf(i - 1, j)) i--;
    else twins[--i] = --j;
  }
  return twins;
}
