import { once } from 'node:events';
import { createServer } from 'node:net';

/** Whether a server could listen there on this machine. Unlike any list, it also tells of another user's program. */
export async function canListen(port: number): Promise<boolean> {
  const server = createServer();
  try {
    await once(server.listen({ port, host: '127.0.0.1', exclusive: true }), 'listening');
    return true;
  } catch {
    return false; // taken, or nobody may have it
  } finally {
    server.close();
  }
}
