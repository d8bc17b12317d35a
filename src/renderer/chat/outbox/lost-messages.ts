import type { KeptMessage } from '../../../shared/chat/sent-message.ts';
import type { CachedSession } from '../../../shared/history/sessions.ts';
import { storedMessages } from './stored.ts';

/** In seconds, as `storedMessages` takes it. Another machine may have set its clock by hand. */
export const CLOCK_SLACK = { here: 0.05, elsewhere: 60 };
/** Among how many of the newest conversations one is looked for that was never named. */
const NEWEST = 10;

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
  const { getSessionMessagesSlice, followSessions, listSessions } = window.ostrelAPI;
  const profile = sent[0]?.profile ?? 'default';
  const slack = isHere ? CLOCK_SLACK.here : CLOCK_SLACK.elsewhere;

  let messages = sent;
  /** Whether the conversation exists. */
  async function lookInto(id: string): Promise<boolean> {
    const { items } = await getSessionMessagesSlice(id, profile);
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
  const begun = Math.min(...sent.map(({ sentAt }) => sentAt)) - slack;
  for (const { id, startedAt, title } of await listSessions(NEWEST, 0, profile)) {
    if (startedAt + 1 < begun) continue;
    await lookInto(id);
    if (messages.length < sent.length)
      return { messages, profile, conversation: { id, title: title ?? '', startedAt } };
  }
  return { messages, profile };
}
