/**
 * An identity service without accounts: answers what the application asks the maker's cloud.
 *
 *     node peers/cloud/server.ts [--port 24098] [--relay off]        it ends when its standard input ends
 *
 * A build with cloud finds it by QUORVEL_IDENTITY_URL=http://127.0.0.1:24098, in the environment or a profile's `.env`.
 */
import { createServer, type Server } from 'node:http';
import { parseArgs } from 'node:util';

export interface Cloud {
  /** Whether the managed relay is switched on, for everybody. */
  relay: string;
}

type Answer = { status?: number; body: unknown };

const ANSWERS: Record<string, (cloud: Cloud) => Answer> = {
  'GET /config/relay-flag': ({ relay }) => ({ body: { relay } }),
};

/** A test changes the record while the service runs. */
export function createCloud(cloud: Cloud): Server {
  return createServer(({ method, url }, response) => {
    const answer = ANSWERS[`${method} ${url}`] ?? (() => ({ status: 404, body: { error: 'not-found' } }));
    const { status = 200, body } = answer(cloud);
    response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
  });
}

if (import.meta.main) {
  const { port, relay } = parseArgs({
    options: { port: { type: 'string', default: '24098' }, relay: { type: 'string', default: 'on' } },
  }).values;
  createCloud({ relay }).listen(Number(port), '127.0.0.1');
  process.stdin.on('end', () => process.exit()).resume();
}
