/**
 * A box of the office network: it answers searches, and publishes models, services, secrets and skills.
 *
 *     node peers/box/server.ts --address 127.0.0.2 --serial B1 [--furnished]        it ends with its standard input
 *
 * "--furnished" adds a Python service with its secret, and a skill. Each line of the input is a JSON object that is laid
 * over its record (record.ts), such as {"switches":{"cut":true}}, and is answered with the paths that it was asked since.
 */
import { createSocket, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createInterface } from 'node:readline';
import { buffer } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { practiceModel } from '../model/server.ts';
import { announcement, HTTP_PORT, published, UDP_PORT } from './messages.ts';
import { type Box, boxRecord, pythonService, type Switches, sharedSkill } from './record.ts';
import { takeReport } from './reports.ts';

/** Serves the record at its address until `close`. */
export async function startBox(box: Box): Promise<{ close(): Promise<void> }> {
  // Whoever asked may be gone; the others still want their answers.
  const server = createServer((request, response) => respond(box, request, response).catch(() => response.destroy()));
  await once(server.listen(HTTP_PORT, box.address), 'listening');
  const own = await bound(box.address);
  // Loopback has no broadcast, and a box there must not hear the machine's real network.
  const sockets = box.address.startsWith('127.') ? [own] : [own, await bound('255.255.255.255')];
  for (const socket of sockets) {
    socket.on('message', (datagram, { port, address }) => {
      const answer = announcement(box, datagram);
      if (answer) own.send(JSON.stringify(answer), port, address, () => {});
    });
  }
  return {
    async close() {
      for (const socket of sockets) socket.close();
      server.close().closeAllConnections();
      await once(server, 'close');
    },
  };
}

async function bound(address: string): Promise<Socket> {
  const socket = createSocket({ type: 'udp4', reuseAddr: true });
  await once(socket.bind(UDP_PORT, address), 'listening');
  return socket;
}

async function respond(box: Box, request: IncomingMessage, response: ServerResponse): Promise<unknown> {
  const path = request.url ?? '';
  box.requests.push({ path, device: request.headers['x-quorvel-device']?.toString() });
  const switches = path.startsWith(box.switches.on ?? '') ? box.switches : {};
  if (switches.delayMs) await wait(switches.delayMs, undefined, { ref: false });
  if (switches.redirect) return response.writeHead(302, { Location: switches.redirect }).end();
  if (switches.status) return response.writeHead(switches.status).end();
  if (path.startsWith('/v1/')) return practiceModel.emit('request', request, response);
  const isReport = request.method === 'POST' && path === '/api/v1/devices/report';
  if (isReport && box.device.blocked) return response.writeHead(403).end();
  const received = isReport ? await buffer(request) : undefined;
  if (received && received.length > 256 * 1024) return response.writeHead(413).end();
  const answer = received ? takeReport(box, JSON.parse(received.toString())) : published(box, path);
  if (!answer) return response.writeHead(404).end();
  const body = Buffer.isBuffer(answer) ? answer : Buffer.from(JSON.stringify(without(answer, switches.leaveOut)));
  return send(response, body, switches);
}

async function send(response: ServerResponse, body: Buffer, { cut, trickle }: Switches): Promise<unknown> {
  response.writeHead(200, { 'Content-Length': body.length });
  if (cut) return response.write(body.subarray(0, body.length >> 1), () => response.destroy());
  if (!trickle) return response.end(body);
  for (let at = 0; at < body.length && !response.destroyed; at += 1) {
    response.write(body.subarray(at, at + 1));
    await wait(1000, undefined, { ref: false });
  }
  return response.end();
}

function without(message: object, field?: string): object {
  if (!field) return message;
  const copy = structuredClone(message);
  const keys = field.split('.');
  const holder = keys.slice(0, -1).reduce((at, key) => Reflect.get(at, key) ?? {}, copy);
  Reflect.deleteProperty(holder, keys.at(-1) ?? '');
  return copy;
}

if (import.meta.main) {
  const { address, serial, furnished } = parseArgs({
    options: {
      address: { type: 'string', default: '127.0.0.2' },
      serial: { type: 'string', default: 'B1' },
      furnished: { type: 'boolean' },
    },
  }).values;
  const box = boxRecord(address, serial);
  if (furnished) {
    box.services = [pythonService('kb')];
    box.secrets.values.BOX_KB_TOKEN = crypto.randomUUID();
    box.skills = [sharedSkill('minutes')];
  }
  await startBox(box);
  console.log(`http://${address}:${HTTP_PORT}`);
  for await (const line of createInterface(process.stdin)) {
    Object.assign(box, JSON.parse(line));
    console.log(JSON.stringify(box.requests.splice(0).map(({ path }) => path)));
  }
  process.exit();
}
