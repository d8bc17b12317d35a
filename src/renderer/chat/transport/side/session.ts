import type { DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import type { Connection } from '../connection.ts';
import { inReadySession } from '../session/ready.ts';
import type { Tab } from '../tab.ts';
import { hasWork } from '../turns.ts';

export interface SideSession {
  client: DashboardSocket;
  sessionId: string;
}

/** The session for work beside the turns: the one that the running turn has, or the one that the next prompt would get. */
export async function sideSession(tab: Tab, connection: Connection): Promise<SideSession> {
  if (!tab.options.enabled) throw new Error('dashboard transport disabled');
  const { identity } = tab;
  return tab.inLine(async () => {
    if (identity !== tab.identity) throw new Error('org-context-changed');
    const client = await connection.ensure('prompt');
    if (tab.session.id !== null && hasWork(tab.turns)) return { client, sessionId: tab.session.id };
    const need = { client, excludeUserId: '', imageAttached: false };
    return inReadySession(tab, need, async (sessionId) => ({ client, sessionId }));
  });
}
