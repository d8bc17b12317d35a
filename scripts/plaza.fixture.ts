/*
 * Serves the marketplace's files on a free port of this machine. The handler is added only after
 * listening, because it needs the address with the port.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { answerPlaza } from './engine-mirrors.ts';

/** Serves the skills in `shelf`. `base` is for `QUORVEL_PLAZA_BASE`. */
export async function servePlaza(shelf?: string) {
  const server = createServer();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  server.on('request', answerPlaza(address, shelf));
  return { server, base: `${address}/second/plaza` };
}
