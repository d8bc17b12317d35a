/*
 * Checks which way the app's own requests leave as the proxy settings change. One local server
 * plays both proxy and destination, and what it echoes tells the two apart. The tests write
 * `config.yaml` into a test home, and those that send requests await `followProxy` first, so that
 * the new setting is in force.
 */
import { once } from 'node:events';
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, expect, test, vi } from 'vitest';
import { environmentFinisher, findDesktopProxiesWith } from '../engine-files/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { agentFor, followProxy, heedExceptions, silentProxy } from './index.ts';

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
/**
 * `once` rejects on an `error` event, so a failed connection rejects here as it does with `fetch`.
 */
const asked = async (address: string) =>
  text((await once(get(address, { agent: agentFor(new URL(address), { kept: true }) }), 'response'))[0]);

test.each([fetched, asked])('own requests follow the proxy as it changes, never to this machine (%#)', async (ask) => {
  home.write('config.yaml', `network: {http_proxy: "${host}"}\n`);
  await followProxy();
  expect(await ask('http://made-up.invalid/')).toContain('http://made-up.invalid');
  expect(await ask(`http://${host}/near`)).toBe('/near');
  // Names under `.invalid` never resolve, so without the proxy the request has to fail.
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

test('an address that was only just typed is reached directly where it is excepted', async () => {
  vi.stubEnv('no_proxy', '*-intern.invalid');
  home.write('config.yaml', `network: {http_proxy: "${host}"}\n`);
  await followProxy();
  // `agentFor` is given the address, so the exception counts at once. `fetch` goes on through the
  // proxy until `heedExceptions` is told of the address.
  await expect(asked('http://gpu-intern.invalid/')).rejects.toThrow('ENOTFOUND');
  expect(await fetched('http://gpu-intern.invalid/')).toContain('gpu-intern');
  heedExceptions('http://gpu-intern.invalid/');
  await expect(fetched('http://gpu-intern.invalid/')).rejects.toThrow();
  expect(await fetched('http://made-up.invalid/')).toContain('made-up');
});

test("the desktop's proxy counts, never for a company's own server, whichever profile starts", async () => {
  const route = 'PROXY proxy.example:3128';
  findDesktopProxiesWith(async () => ({ http: route, https: route, except: ['*-intern.example', '10.0.0.0/8'] }));
  home.write('config.yaml', 'model: {base_url: "http://gpu-intern.example/v1"}\n');
  home.write('profiles/two/config.yaml', 'custom_providers: [{base_url: "http://10.1.2.3/v1"}]\n');
  home.write('models.json', '[{"baseUrl":"https://saved-intern.example/v1"}]');
  const [one, two] = await Promise.all(['default', 'two'].map((profile) => environmentFinisher(profile)));
  expect(one?.({})).toMatchObject({ HTTPS_PROXY: 'http://proxy.example:3128' });
  const direct = ['127.0.0.1', 'localhost', '::1', '*-intern.example', '10.0.0.0/8'];
  expect(one?.({}).no_proxy?.split(',')).toEqual([...direct, 'gpu-intern.example', 'saved-intern.example']);
  expect(two?.({}).no_proxy?.split(',')).toEqual([...direct, '10.1.2.3', 'saved-intern.example']);
});
