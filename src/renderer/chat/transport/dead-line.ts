import { DashboardRequestTimeoutError, type DashboardSocket } from '../../../shared/dashboard/socket.ts';
import { pause } from '../../pause.ts';
import type { Connection } from './connection.ts';
import type { Tab } from './tab.ts';
import { hasWork } from './turns.ts';

const ASK_EVERY_MS = 15_000;
const PATIENCE_MS = 4000;
/** From then on it is worth asking on another way, which may have to be made first. */
const DOUBT_MS = 1000;

/** A slow line isn't dead. On a dead one a question stays without an answer, while a later one gets its own elsewhere. */
async function isDead(tab: Tab, client: DashboardSocket): Promise<boolean> {
  const isUnanswered = client.request('runtime.capabilities', {}).then(
    () => false,
    (error) => error instanceof DashboardRequestTimeoutError,
  );
  const early = await Promise.race([isUnanswered, pause(DOUBT_MS)]);
  if (early !== undefined) return early;
  // If it fails, nothing gets there, and whoever connects anew hears why.
  const other = window.ostrelAPI.dashboardStatus(tab.options.profile).catch(() => {});
  const isOvertaken = Promise.all([other, pause(PATIENCE_MS - DOUBT_MS)]).then(() => true);
  return Promise.race([isUnanswered, isOvertaken]);
}

/**
 * A client for a new prompt. A line to another machine dies without a word when this computer sleeps or comes to another
 * network, be it a moment ago, and what leaves on it is lost. While the engine works, `watchLine` looks after that.
 */
export async function ensureLiveLine(tab: Tab, connection: Connection): Promise<DashboardSocket> {
  const before = connection.client;
  const client = await connection.ensure('prompt');
  const rests = !hasWork(tab.turns) && !tab.view.get().backgroundPending;
  if (tab.options.connectionMode === 'local' || !rests || client !== before) return client;
  if ((await isDead(tab, client)) && client === connection.client) connection.drop();
  return connection.ensure('prompt');
}

/** A client for what the agent waits for, whose turn is followed on a new line if this one is dead. */
export async function ensureLineForAnswer(tab: Tab, connection: Connection): Promise<DashboardSocket> {
  const before = connection.client;
  const client = await connection.ensure();
  if (tab.options.connectionMode === 'local' || client !== before) return client;
  if ((await isDead(tab, client)) && client === connection.client) connection.lose();
  return connection.ensure();
}

/**
 * To be called when an answer is overdue: a line may be dead without having been cut. It is given up only if even this
 * question, which any engine answers at once, stays without an answer.
 */
export async function leaveDeadLine(connection: Connection, client: DashboardSocket): Promise<void> {
  await client.request('runtime.capabilities', {}).catch((error) => {
    if (error instanceof DashboardRequestTimeoutError && client === connection.client) connection.lose();
  });
}

/** Asks again and again while the engine works: an address doesn't tell that its line is dead, as an SSH line does. */
export function watchLine(tab: Tab, connection: Connection): void {
  let isWatching = false;
  const works = () => {
    const { engineRunning, backgroundPending } = tab.view.get();
    return (engineRunning || backgroundPending) && tab.options.connectionMode === 'remote';
  };
  async function watch(): Promise<void> {
    for (;;) {
      await pause(ASK_EVERY_MS);
      const { client } = connection;
      if (!client?.connected || !works()) return;
      await leaveDeadLine(connection, client);
    }
  }
  tab.view.subscribe(() => {
    if (isWatching || !works()) return;
    isWatching = true;
    void watch().finally(() => {
      isWatching = false;
    });
  });
}
