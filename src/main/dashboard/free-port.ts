import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';

/** The system may offer a port again before the server that it was meant for listens there. */
const handedOut = new Set<number>();

/** A port of the loopback interface that nobody used a moment ago; no other start of this run gets it. */
export async function getFreePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  await once(server, 'close');
  if (handedOut.has(port)) return getFreePort();
  handedOut.add(port);
  return port;
}
