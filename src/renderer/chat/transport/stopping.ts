import { DashboardRefusalError } from '../../../shared/dashboard/socket.ts';
import { normalizeBubbleContentForMatch } from '../../../shared/history/prompt-text.ts';
import { type ChatMessage, dbItemsToChatMessages, isBubbleMessage } from '../rows/index.ts';
import type { Connection } from './connection.ts';
import { untilLineIsBack } from './far-line.ts';
import { readNewestItems } from './history.ts';
import { endWork } from './lost-work.ts';
import { openSessionId, type Tab } from './tab.ts';
import { notBegun } from './turns.ts';

/** Has the engine end what it is at, which is over for the user already. */
export async function interrupt(tab: Tab, connection: Connection): Promise<void> {
  let { client } = connection;
  try {
    // The stop must reach a turn whose connection is just being made anew, too.
    if (!client && tab.turns.executing?.torn) client = await connection.ensure('follow');
    const { id } = tab.session;
    if (tab.options.enabled && client && id !== null) await client.request('session.interrupt', { session_id: id });
  } catch (error) {
    // An engine that can't be told to stop gets a fresh connection with the next message.
    if (client && client === connection.client) {
      connection.drop();
      endWork(tab);
    }
    const worksOn = tab.options.connectionMode !== 'local' && !(error instanceof DashboardRefusalError);
    if (worksOn) await interruptOnceBack(tab, connection);
  }
}

const wordsAsked = (row: ChatMessage): string | undefined =>
  isBubbleMessage(row) && row.role === 'user' ? normalizeBubbleContentForMatch(row.prompt ?? row.content) : undefined;

/** Behind a lost line an engine elsewhere works on. It hears of the stop later, unless it has a new message by then. */
async function interruptOnceBack(tab: Tab, connection: Connection): Promise<void> {
  const { identity } = tab;
  const known = tab.options.transcript.rows().map(wordsAsked);
  const isWanted = () => {
    const { executing } = tab.turns;
    const isStill = identity === tab.identity && tab.session.id !== null; // else the session was left, or the engine
    return isStill && (!executing || executing.engineOwn || executing.turn.status !== 'running');
  };
  const isAlone = () => isWanted() && tab.turns.running === true && notBegun(tab.turns).length === 0;
  if (!(await untilLineIsBack(tab, isWanted))) return;
  const client = await connection.ensure('follow');
  if (!isAlone()) return;
  // By then somebody may have asked something else from another machine.
  const stored = dbItemsToChatMessages(await readNewestItems(tab.conversation.storedId, tab.options.profile));
  const asked = stored.map(wordsAsked).findLast(Boolean);
  if (!isAlone() || (asked && !known.includes(asked))) return;
  await client.request('session.interrupt', { session_id: openSessionId(tab) });
}
