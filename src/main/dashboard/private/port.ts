import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';

const PRIVATE_SERVER_PORT_FLOOR = 9120;
const PORTS = 80;

/** Goes round, so that two starts at once get two ports; begins anywhere, so that two applications do. */
let last = randomInt(PORTS);

/** A port of the private servers' range that nobody used a moment ago. */
export async function pickDashboardPort(): Promise<number> {
  for (let tried = 0; tried < PORTS; tried += 1) {
    last = (last + 1) % PORTS;
    const port = PRIVATE_SERVER_PORT_FLOOR + last;
    if (await isFree(port)) return port;
  }
  throw new Error('No free port for the Quorvel dashboard gateway');
}

async function isFree(port: number): Promise<boolean> {
  const server = createServer().listen(port, '127.0.0.1');
  try {
    await once(server, 'listening');
  } catch {
    return false; // Taken, or not ours to take.
  }
  await once(server.close(), 'close');
  return true;
}
