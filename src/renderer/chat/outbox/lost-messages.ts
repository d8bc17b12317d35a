import type { KeptMessage } from '../../../shared/chat/sent-message.ts';
import type { HistoryCursor, HistoryItem } from '../../../shared/history/items.ts';
import type { CachedSession, SessionSummary } from '../../../shared/history/sessions.ts';
import { storedMessages } from './stored.ts';

/** In seconds, as `storedMessages` takes it. Another machine may have set its clock by hand. */
export const CLOCK_SLACK = { here: 0.05, elsewhere: 60 };
/** Among how many conversations one is looked for that was never named: the first that began after its message. */
const CANDIDATES = 10;
const PAGE = 30;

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
  const { followSessions } = window.ostrelAPI;
  const profile = sent[0]?.profile ?? 'default';
  const slack = isHere ? CLOCK_SLACK.here : CLOCK_SLACK.elsewhere;
  const since = Math.min(...sent.map(({ sentAt }) => sentAt)) - slack;

  let messages = sent;
  /** Whether the conversation exists. */
  async function lookInto(id: string): Promise<boolean> {
    const items = await itemsSince(since, id, profile);
    const stored = storedMessages(messages, items, slack);
    messages = messages.filter((message) => !stored.includes(message));
    return items.some((item) => item.id > 0);
  }

  const named = sent.findLast(({ sessionId }) => sessionId !== null)?.sessionId;
  if (named) {
    // Together: an engine elsewhere takes its time for each.
    const [exists, [followed]] = await Promise.all([lookInto(named), followSessions([named], profile)]);
    const goesOn = followed && followed.session.id !== named && (await lookInto(followed.session.id));
    const conversation = goesOn || exists ? { conversation: followed?.session ?? { id: named } } : {};
    return { messages, profile, ...conversation };
  }

  // The engine may have begun a conversation whose name the page never heard, or had no time to tell.
  for (const { id, startedAt, title } of await firstSessionsSince(since, profile)) {
    await lookInto(id);
    if (messages.length < sent.length)
      return { messages, profile, conversation: { id, title: title ?? '', startedAt } };
  }
  return { messages, profile };
}

/** The end of a conversation, from that time on at least. */
async function itemsSince(time: number, id: string, profile: string): Promise<HistoryItem[]> {
  const items: HistoryItem[] = [];
  let from: HistoryCursor | undefined;
  do {
    const slice = await window.ostrelAPI.getSessionMessagesSlice(id, profile, from);
    items.unshift(...slice.items);
    from = slice.earlier;
  } while (from && from.time >= time);
  return items;
}

/** Schedules and messengers go on without Quorvel, and may have begun many others before it was started again. */
async function firstSessionsSince(time: number, profile: string): Promise<SessionSummary[]> {
  const found: SessionSummary[] = [];
  for (let offset = 0; ; offset += PAGE) {
    const page = await window.ostrelAPI.listSessions(PAGE, offset, profile);
    const later = page.filter(({ startedAt }) => startedAt + 1 >= time);
    found.push(...later);
    if (later.length === 0 || page.length < PAGE) break;
  }
  return found.sort((one, other) => one.startedAt - other.startedAt).slice(0, CANDIDATES);
}
