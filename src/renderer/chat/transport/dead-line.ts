import { DashboardRequestTimeoutError, type DashboardSocket } from '../../../shared/dashboard/socket.ts';
import { pause } from '../../pause.ts';
import type { Connection } from './connection.ts';
import type { Tab } from './tab.ts';

const ASK_EVERY_MS = 15_000;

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
