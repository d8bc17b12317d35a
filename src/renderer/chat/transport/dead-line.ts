import { DashboardRequestTimeoutError, type DashboardSocket } from '../../../shared/dashboard/socket.ts';
import type { Connection } from './connection.ts';

/**
 * To be called when an answer is overdue: a line may be dead without having been cut. It is given up only if even this
 * question, which any engine answers at once, stays without an answer.
 */
export async function leaveDeadLine(connection: Connection, client: DashboardSocket): Promise<void> {
  await client.request('runtime.capabilities', {}).catch((error) => {
    if (error instanceof DashboardRequestTimeoutError && client === connection.client) connection.lose();
  });
}
