import { get } from 'node:http';
import { connect } from 'node:net';

const HOST = '127.0.0.1';

/** Whether anything on this machine accepts connections at the port. */
export function probeTcp(port: number, timeout = 300): Promise<boolean> {
  const socket = connect({ host: HOST, port, timeout });
  return new Promise<boolean>((resolve) => {
    socket.on('connect', () => resolve(true));
    for (const event of ['error', 'timeout']) socket.on(event, () => resolve(false));
  }).finally(() => socket.destroy());
}

/** Whether the page answers at all, with whatever status. */
export function probeHttp(address: string, timeout = 1500): Promise<boolean> {
  if (!URL.canParse(address)) return Promise.resolve(false);
  const request = get(address, { timeout, agent: false });
  return new Promise<boolean>((resolve) => {
    request.on('response', () => resolve(true));
    for (const event of ['error', 'timeout']) request.on(event, () => resolve(false));
  }).finally(() => request.destroy());
}
