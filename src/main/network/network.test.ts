import { once } from 'node:events';
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, expect, test } from 'vitest';
import { environmentFinisher, findSystemProxyWith } from '../engine-files/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { agentFor, followProxy, silentProxy } from './index.ts';

const home = useTestHome();
/** As a proxy it is asked for whole addresses, as a server for paths. */
const server = createServer((request, response) => response.end(request.url));
server.on('connect', (request, socket) => {
  socket.write('HTTP/1.1 200 OK\r\n\r\n');
  socket.once('data', () => socket.end(`HTTP/1.1 200 OK\r\nconnection: close\r\n\r\nhttp://${request.url}/`));
});
await once(server.listen(0, '127.0.0.1'), 'listening');
const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
afterAll(() => void server.close());

const fetched = async (address: string) => (await fetch(address)).text();
const asked = async (address: string) =>
  text((await once(get(address, { agent: agentFor(new URL(address), { kept: true }) }), 'response'))[0]);

test.each([fetched, asked])('own requests follow the proxy as it changes, never to this machine (%#)', async (ask) => {
  home.write('config.yaml', `network: {http_proxy: "${host}"}\n`);
  await followProxy();
  expect(await ask('http://made-up.invalid/')).toContain('http://made-up.invalid');
  expect(await ask(`http://${host}/near`)).toBe('/near');
  home.write('config.yaml', 'network: {http_proxy: ""}\n');
  await followProxy();
  await expect(ask('http://made-up.invalid/')).rejects.toThrow();
});

test('a proxy that doesn’t answer is told from a server that doesn’t', async () => {
  home.write('config.yaml', 'network: {http_proxy: "127.0.0.1:9"}\n');
  await followProxy();
  const blamed = async (address: string) =>
    silentProxy(new URL(address), await asked(address).then(Object, (error: { port?: number }) => error));
  expect([await blamed('http://made-up.invalid/'), await blamed('http://127.0.0.1:1/')]).toEqual([
    '127.0.0.1:9',
    undefined,
  ]);
});

test("without one of its own the desktop's counts, and not for a model that it excepts", async () => {
  findSystemProxyWith(async (address) => (address.includes('.lan') ? 'DIRECT' : 'PROXY proxy.example:3128'));
  home.write('config.yaml', 'model: {base_url: "http://gpu.lan/v1"}\n');
  await followProxy();
  expect((await environmentFinisher())({})).toMatchObject({
    HTTPS_PROXY: 'http://proxy.example:3128',
    no_proxy: expect.stringContaining('gpu.lan'),
  });
});
