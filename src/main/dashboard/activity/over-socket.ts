import { field } from '../../processes/index.ts';

const TIME_LIMIT_MS = 2000;
const ID = 'desktop-activity';

/** Whether the dashboard behind the address is working. Rejects for every doubt, so that it is never taken for idle. */
export async function readDashboardActivity(wsUrl: string): Promise<boolean> {
  const { promise, resolve, reject } = Promise.withResolvers<boolean>();
  const fail = () => reject(new Error('org-activity-unavailable'));
  const timer = setTimeout(fail, TIME_LIMIT_MS);
  let socket: WebSocket | undefined;
  try {
    socket = new WebSocket(wsUrl);
    socket.onopen = () =>
      socket?.send(JSON.stringify({ jsonrpc: '2.0', id: ID, method: 'desktop.activity', params: {} }));
    socket.onerror = fail;
    socket.onclose = fail;
    socket.onmessage = ({ data }) => {
      try {
        const frame: unknown = JSON.parse(String(data));
        if (field(frame, 'id') !== ID) return;
        const active = field(field(frame, 'result'), 'active');
        if (field(frame, 'error') !== undefined || typeof active !== 'boolean') fail();
        else resolve(active);
      } catch {
        fail();
      }
    };
    return await promise;
  } catch {
    throw new Error('org-activity-unavailable');
  } finally {
    clearTimeout(timer);
    socket?.close();
  }
}
