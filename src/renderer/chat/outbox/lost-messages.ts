import type { KeptMessage } from '../../../shared/chat/sent-message.ts';
import type { HistoryCursor, HistoryItem } from '../../../shared/history/items.ts';
import type { CachedSession, SessionSummary } from '../../../shared/history/sessions.ts';
import { type ChatMessage, dbItemsToChatMessages, historyIdOf } from '../rows/index.ts';
import { joinParts, lastQuestion, storedMessages } from './stored.ts';

/** Among how many conversations one is looked for that was never named: the first that began after its message. */
const CANDIDATES = 10;
const PAGE = 30;
/** How far another machine's clock may be behind ours, in seconds. */
const CLOCK_SLACK = { here: 0.05, elsewhere: 60 };

/** The messages of one tab, and the conversation that they went to. */
export interface LostMessages {
  messages: readonly KeptMessage[];
  profile: string;
  /** Nothing for a chat that the engine has never stored. */
  conversation?: Pick<CachedSession, 'id'> & Partial<CachedSession>;
}

/** What earlier pages sent, tab by tab, the latest last. */
export function byTab(messages: readonly KeptMessage[]): KeptMessage[][] {
  const tabs = Map.groupBy(messages, ({ runId }) => runId);
  return [...tabs.values()].sort((one, other) => latest(one) - latest(other));
}

const latest = (messages: readonly KeptMessage[]): number => Math.max(...messages.map(({ sentAt }) => sentAt));

/**
 * Asks the store which messages of a tab the engine has: the others are lost. Fails when the store can't be read; to
 * give a message back then could send it twice.
 */
export async function findLost(sent: readonly KeptMessage[], isHere: boolean): Promise<LostMessages> {
  const profile = sent[0]?.profile ?? 'default';
  const open = sent.filter(({ isBack }) => !isBack);
  const read = (id: string) => rowsFrom(sent, id, profile);
  /** From now on they are looked for behind all that was read: those that were found won't be there to claim theirs. */
  const lostOf = (rows: readonly ChatMessage[]) => {
    const stored = storedMessages(open, rows);
    const place = { after: lastQuestion(rows), taken: 0, known: [] };
    return sent.flatMap((message) => (stored.includes(message) ? [] : { ...message, place }));
  };

  const named = sent.findLast(({ sessionId }) => sessionId !== null)?.sessionId;
  if (named) {
    // Together: an engine elsewhere takes its time for each.
    const [first, [followed]] = await Promise.all([read(named), window.ostrelAPI.followSessions([named], profile)]);
    const later = followed && followed.session.id !== named ? await read(followed.session.id) : [];
    // Of a conversation that has only just begun, some engines store no more than its name.
    const isBegun = followed !== undefined && open.some(({ hasLeft }) => hasLeft);
    const exists = isBegun || [...first, ...later].some((row) => !(historyIdOf(row) < 0));
    const conversation = exists ? { conversation: followed?.session ?? { id: named } } : {};
    return { messages: lostOf(joinParts(first, later)), profile, ...conversation };
  }

  // The engine may have begun a conversation whose name the page never heard, or had no time to tell.
  if (open.length === 0) return { messages: sent, profile };
  const known = new Set(open.flatMap(({ place }) => place.known));
  const slack = isHere ? CLOCK_SLACK.here : CLOCK_SLACK.elsewhere;
  const since = Math.min(...sent.map(({ sentAt }) => sentAt)) - slack;
  for (const { id, startedAt, title } of await firstSessionsSince(since, known, profile)) {
    const messages = lostOf(await read(id));
    if (messages.length < sent.length)
      return { messages, profile, conversation: { id, title: title ?? '', startedAt } };
  }
  return { messages: sent, profile };
}

/** The end of a conversation, with all that may be one of these messages. */
async function rowsFrom(sent: readonly KeptMessage[], id: string, profile: string): Promise<ChatMessage[]> {
  const after = Math.min(...sent.map(({ place }) => place.after));
  const items: HistoryItem[] = [];
  let from: HistoryCursor | undefined;
  do {
    const slice = await window.ostrelAPI.getSessionMessagesSlice(id, profile, from);
    items.unshift(...slice.items);
    from = slice.earlier;
  } while (from && from.id > after);
  return dbItemsToChatMessages(items);
}

/** Schedules and messengers go on without Quorvel, and may have begun many others before it was started again. */
async function firstSessionsSince(
  time: number,
  known: ReadonlySet<string>,
  profile: string,
): Promise<SessionSummary[]> {
  const found: SessionSummary[] = [];
  for (let offset = 0; ; offset += PAGE) {
    const page = await window.ostrelAPI.listSessions(PAGE, offset, profile);
    const later = page.filter(({ startedAt }) => startedAt + 1 >= time);
    found.push(...later);
    if (later.length === 0 || page.length < PAGE) break;
  }
  const unknown = found.filter(({ id }) => !known.has(id));
  return unknown.sort((one, other) => one.startedAt - other.startedAt).slice(0, CANDIDATES);
}
